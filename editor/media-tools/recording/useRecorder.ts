import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { pause } from '../../services/pause'
import { failureSentence, reasonOf } from './captureFailure'
import { canPickSources, NoDeviceAudio, offersDeviceAudio, openCapture, type Capture } from './captureStreams'
import { startLevelMeter, type LevelMeter } from './levelMeter'
import type { RecordedMedia } from './recordedMedia'
import { firstSettings, RECORDING_MODES, type RecordingMode } from './recordingModes'
import { recordTake, type RunningTake } from './takeRecorder'
import { useDeviceLists } from './useDeviceLists'
import { useSourceList } from './useSourceList'

const CLOCK_MS = 100
const COUNT_MS = 1000
const COUNT_FROM = 3
const DIALOG_LEAVES_MS = 350

export type Recorder = ReturnType<typeof useRecorder>

/** The recorder behind the record dialog and its floating bar: one capture at a time, and takes of it. */
export function useRecorder(orgId: () => string, onTake: (take: RecordedMedia) => void) {
  const settings = reactive(firstSettings())
  const canPick = canPickSources()
  const hasDeviceAudio = offersDeviceAudio()

  const capture = shallowRef<Capture | null>(null)
  const meter = shallowRef<LevelMeter | null>(null)
  const take = shallowRef<RunningTake | null>(null)
  const ready = ref(false)
  const choosing = ref(false)
  const error = ref('')
  const note = ref('')
  const elapsedMs = ref(0)
  const countdown = ref(0)
  const minimised = ref(false)
  const recording = computed(() => take.value !== null)
  /** The last take is still being written. */
  const saving = ref(false)

  const { cameras, microphones, refreshDeviceLists } = useDeviceLists(settings)
  const { sources, listing, listRecordableSources } = useSourceList(sentence => (error.value = sentence))

  // ---- The capture ----

  /** Counts what was asked for: whatever an earlier request still brings is closed again. */
  let request = 0

  function releaseCapture(): void {
    request++
    ready.value = minimised.value = false
    countdown.value = 0
    meter.value?.stop()
    meter.value = null
    capture.value?.release()
    capture.value = null
  }

  async function openPreviewStream(): Promise<void> {
    if (recording.value) return
    releaseCapture()
    error.value = note.value = ''
    if (!navigator.mediaDevices) {
      error.value = 'Recording is not supported in this browser.'
      return
    }
    choosing.value = settings.mode === 'screen' && canPick && !settings.sourceId
    if (choosing.value) return listRecordableSources()

    const own = request
    const { mode } = settings
    const gone = await refreshDeviceLists()
    if (own !== request) return
    note.value = gone.map(name => `“${name}” is no longer connected.`).join(' ')
    try {
      const opened = await openCapture({ ...settings })
      if (own !== request) return opened.release()
      capture.value = opened
      note.value = `${note.value} ${opened.note}`.trim()
      watchForEnd(opened, own)
      await refreshDeviceLists()
      if (own !== request) return
      meter.value = meterOf(opened)
      ready.value = true
    } catch (failure) {
      if (own !== request) return
      if (failure instanceof NoDeviceAudio) note.value = failure.message
      error.value = failureSentence(failure, mode)
    }
  }

  function meterOf({ stream }: Capture): LevelMeter | null {
    try {
      return startLevelMeter(stream, () => recording.value)
    } catch {
      return null // a recording needs no meter
    }
  }

  /** Devices are unplugged and sharing is stopped from outside. What was recorded until then is a take. */
  function watchForEnd({ stream }: Capture, own: number): void {
    const [picture] = stream.getVideoTracks()
    const [sound] = stream.getAudioTracks()
    const sentence =
      settings.mode === 'screen' && picture?.getSettings().displaySurface === 'window'
        ? 'The window was closed or minimised.'
        : END_SENTENCES[settings.mode]
    const needed = RECORDING_MODES[settings.mode].kind === 'video' ? picture : sound
    needed?.addEventListener('ended', () => {
      if (own !== request) return
      lost = sentence
      stopRecording()
      releaseCapture()
      error.value = sentence
    })
    if (needed === sound) return
    sound?.addEventListener('ended', () => {
      if (own === request) note.value = 'The microphone was disconnected. The picture goes on without it.'
    })
  }

  function selectMode(mode: RecordingMode): void {
    if (recording.value) return
    settings.mode = mode
    void openPreviewStream()
  }

  function pickSource(id: string): void {
    settings.sourceId = id
    void openPreviewStream()
  }

  function changeSource(): void {
    if (recording.value) return
    if (!canPick) return void openPreviewStream() // the browser asks again
    releaseCapture()
    error.value = ''
    choosing.value = true
    void listRecordableSources()
  }

  // ---- The take ----

  async function startWithCountdown(): Promise<void> {
    if (!ready.value || countdown.value > 0) return
    const own = request
    if (settings.countdown) {
      for (let count = COUNT_FROM; count > 0; count--) {
        countdown.value = count
        await pause(COUNT_MS)
        if (own !== request) return
      }
      countdown.value = 0
    }
    if (settings.mode === 'screen') {
      minimised.value = true // the dialog would be in the picture
      await pause(DIALOG_LEAVES_MS)
      if (own !== request) return
    }
    startRecording()
  }

  /** What ended the last recording from outside. */
  let lost = ''
  let clock: ReturnType<typeof setInterval> | undefined

  function startRecording(): void {
    if (!capture.value || recording.value) return
    const { stream } = capture.value
    const { kind, fileStem } = RECORDING_MODES[settings.mode]
    const recorded = kind === 'audio' ? new MediaStream(stream.getAudioTracks()) : stream
    try {
      take.value = recordTake(recorded, { kind, fileStem, orgId: orgId() })
      void finishRecording(take.value)
    } catch (failure) {
      error.value = `Could not start: ${reasonOf(failure)}`
      minimised.value = false
      return
    }
    lost = ''
    const startedAtMs = performance.now()
    elapsedMs.value = 0
    clock = setInterval(() => (elapsedMs.value = performance.now() - startedAtMs), CLOCK_MS)
  }

  function stopRecording(): void {
    if (!take.value) return
    take.value.stop()
    take.value = null
    saving.value = true
    minimised.value = false
    clearInterval(clock)
  }

  /** However the take ended. */
  async function finishRecording(running: RunningTake): Promise<void> {
    void running.ended.then(() => take.value === running && stopRecording())
    try {
      const recorded = await running.finished
      if (isGone) recorded.settle('unknown')
      else onTake({ ...recorded, endedBecause: lost || recorded.endedBecause })
    } catch (failure) {
      error.value = reasonOf(failure)
    } finally {
      saving.value = false
    }
  }

  function resetRecorder(): void {
    stopRecording()
    releaseCapture()
    choosing.value = false
    elapsedMs.value = 0
  }
  let isGone = false
  onScopeDispose(() => {
    isGone = true
    resetRecorder()
  })

  return reactive({
    settings,
    canPick,
    hasDeviceAudio,
    capture,
    meter,
    ready,
    recording,
    saving,
    choosing,
    listing,
    sources,
    cameras,
    microphones,
    error,
    note,
    elapsedMs,
    countdown,
    minimised,
    openPreviewStream,
    selectMode,
    pickSource,
    changeSource,
    startWithCountdown,
    stopRecording,
    resetRecorder,
  })
}

const END_SENTENCES: Record<RecordingMode, string> = {
  camera: 'The camera was disconnected.',
  screen: 'The screen is no longer shared.',
  audio: 'The microphone was disconnected.',
  device: 'The device’s audio is no longer shared.',
}
