/*
 * Opens a capture for the chosen mode, records takes from it and hands each finished one to
 * `onTake`. `openPreviewStream` has to make the recorder `ready` before `startWithCountdown` does
 * anything. A take ends through `stopRecording` or by itself; `finishRecording` follows it either
 * way and delivers it once it is written. The asynchronous steps around a capture compare their
 * own number with `request`, which `releaseCapture` raises, and give up when it has moved on.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { pause } from '../../services/pause'
import { failureSentence, noVoiceSentence, reasonOf } from './captureFailure'
import { canPickSources, NoDeviceAudio, offersDeviceAudio, openCapture, type Capture } from './captureStreams'
import { startLevelMeter, type LevelMeter } from './levelMeter'
import type { RecordedMedia } from './recordedMedia'
import { recordingClock } from './recordingClock'
import { firstSettings, qualityOf, RECORDING_MODES, type RecordingMode } from './recordingModes'
import { recordTake, type RunningTake } from './takeRecorder'
import { useDeviceLists } from './useDeviceLists'
import { useSourceList } from './useSourceList'

const CLOCK_MS = 100
const COUNT_MS = 1000
const COUNT_FROM = 3
const DIALOG_LEAVES_MS = 350
/** When sharing ends, its sound can end this much before its picture. */
const SHARING_ENDS_MS = 300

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
  /** Why a sound that is wanted is not recorded; else empty. */
  const lacking = reactive({ voice: '', deviceAudio: '' })
  const elapsedMs = ref(0)
  const countdown = ref(0)
  const minimised = ref(false)
  const recording = computed(() => take.value !== null)
  /** The last take is still being written. */
  const saving = ref(false)

  const openedQuality = ref('')
  // Compares with the quality noted when the capture was opened, so setting an option back to its
  // old value makes the capture current again.
  const isOutdated = computed(() => capture.value !== null && openedQuality.value !== qualityOf(settings))
  /** The browser would ask the person once more what to share. */
  const asksAgain = () => !canPick && (settings.mode === 'screen' || settings.mode === 'device')
  /** Changed settings have to wait for the next capture. */
  const keepsQuality = computed(() => isOutdated.value && asksAgain())

  const { cameras, microphones, refreshDeviceLists } = useDeviceLists(settings)
  const { sources, listing, listRecordableSources } = useSourceList(sentence => (error.value = sentence))

  // ---- The capture ----

  /** Counts what was asked for: whatever an earlier request still brings is closed again. */
  let request = 0

  // Raising `request` first turns away everything still under way for the old capture: an opening,
  // a countdown, the listeners on its tracks. It also runs when there is no capture yet, to cancel
  // one that is being opened.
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
    error.value = note.value = lacking.voice = lacking.deviceAudio = ''
    if (!navigator.mediaDevices) {
      error.value = 'Recording is not supported in this browser.'
      return
    }
    // With a picker of our own, a screen capture waits for a source: only the list is loaded here,
    // and `pickSource` comes back to open the capture.
    choosing.value = settings.mode === 'screen' && canPick && !settings.sourceId
    if (choosing.value) return listRecordableSources()

    // Taken after the release above. If this is 4 and the mode is changed while the device opens,
    // `request` becomes 5, and the stream that arrives for 4 is released at once.
    const own = request
    const { mode } = settings
    const gone = await refreshDeviceLists()
    if (own !== request) return
    note.value = gone.map(name => `“${name}” is no longer connected.`).join(' ')
    // Noted in the same step in which the settings are copied for `openCapture`, so a change made
    // while the device opens shows up as outdated.
    openedQuality.value = qualityOf(settings)
    try {
      const opened = await openCapture({ ...settings })
      if (own !== request) return opened.release()
      capture.value = opened
      note.value = `${note.value} ${opened.note}`.trim()
      if ('microphoneFailure' in opened) lacking.voice = noVoiceSentence(opened.microphoneFailure)
      watchForEnd(opened, own)
      // Read a second time because the devices may have had no names until this capture was
      // allowed.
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
  function watchForEnd({ stream, microphone, deviceAudio }: Capture, own: number): void {
    const [picture] = stream.getVideoTracks()
    const [sound] = stream.getAudioTracks()
    const { mode } = settings
    // The track without which there is no take: the picture for camera and screen, the sound for
    // the other two modes. Its end ends the capture; the loss of another track mostly leaves a gap
    // that is told in `lacking`.
    const needed = RECORDING_MODES[mode].kind === 'video' ? picture : sound
    const isWindow = mode === 'screen' && picture?.getSettings().displaySurface === 'window'
    const whenOver = (track: MediaStreamTrack | null | undefined, tell: () => void) =>
      track?.addEventListener('ended', () => own === request && tell())

    whenOver(needed, () => endCapture(isWindow ? 'The window was closed or minimised.' : END_SENTENCES[mode]))
    if (needed === sound) return
    // Lost at 65400 ms into a take, a sound is missing “from 01:05 on”; before a take it is
    // missing from the whole recording.
    const since = () => (recording.value ? `from ${recordingClock(elapsedMs.value)} on` : 'in the recording')
    whenOver(microphone, () => {
      if (mode === 'camera' && !recording.value) return endCapture(UNPLUGGED) // trying again takes another one
      lacking.voice = `${UNPLUGGED} Your voice is missing ${since()}.`
      if (microphone && !recording.value) stream.removeTrack(microphone) // the next take would count on it
    })
    whenOver(deviceAudio, async () => {
      // Put together before the pause, so that it names the moment of the loss. If the picture
      // ends during the pause too, `endCapture` raises `request` and this sentence is dropped.
      const missing = `It is missing ${since()}.`
      await pause(SHARING_ENDS_MS)
      if (own === request) lacking.deviceAudio = `${END_SENTENCES.device} ${missing}`
    })
  }

  // The take is stopped before the tracks beneath it are released. `lost` outlives this call:
  // `finishRecording` reads it later and prefers it to the recorder's own flaw.
  function endCapture(sentence: string): void {
    lost = sentence
    stopRecording()
    releaseCapture()
    error.value = sentence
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
    // Opened anew to apply changed settings, except where the browser would ask again: there the
    // take keeps the old quality. The new opening can fail, hence the second look at `ready`.
    if (isOutdated.value && !asksAgain()) await openPreviewStream()
    if (!ready.value) return
    // Read only now, as opening anew has raised `request`.
    const own = request
    if (settings.countdown) {
      // Shows 3, 2 and 1 for a second each. A release in between has already set the countdown to
      // 0, so leaving early needs no tidying.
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
    // The sound tracks alone, so that a picture track in the capture stays out of an audio file.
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
    // The clock measures from here instead of adding up ticks, so late ticks don't make it lag.
    const startedAtMs = performance.now()
    elapsedMs.value = 0
    clock = setInterval(() => (elapsedMs.value = performance.now() - startedAtMs), CLOCK_MS)
  }

  // Does nothing without a take, so every way of ending may call it. The take is not complete yet:
  // `saving` stays true until `finishRecording` has its bytes or its failure.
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
    await running.ended
    // Still the current take, so the recorder ended by itself and the state has to follow. After
    // `stopRecording` it is null or already a newer take, which must go on.
    if (take.value === running) stopRecording()
    // Read before waiting for the bytes, as opening another preview empties both.
    const { voice, deviceAudio } = lacking
    try {
      const recorded = await running.finished
      if (isGone) recorded.settle('unknown')
      else
        onTake({ ...recorded, flaw: [lost || recorded.flaw, voice, deviceAudio].filter(Boolean).join(' ') })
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
  // `isGone` is set before the take is stopped: its bytes arrive later, and it is then settled
  // here instead of going to `onTake`.
  onScopeDispose(() => {
    isGone = true
    resetRecorder()
  })

  // Wrapped in `reactive`, the refs are read and set without `.value`.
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
    lacking,
    elapsedMs,
    countdown,
    minimised,
    keepsQuality,
    openPreviewStream,
    selectMode,
    pickSource,
    changeSource,
    startWithCountdown,
    stopRecording,
    resetRecorder,
  })
}

const UNPLUGGED = 'The microphone was disconnected.'

/**
 * Told when the track that a mode needs has ended. The one for `device` also serves a screen
 * recording that loses only its device audio.
 */
const END_SENTENCES: Record<RecordingMode, string> = {
  camera: 'The camera was disconnected.',
  screen: 'The screen is no longer shared.',
  audio: UNPLUGGED,
  device: 'The device’s audio is no longer shared.',
}
