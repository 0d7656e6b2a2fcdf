import { computed, shallowRef, watch } from 'vue'
import { dropTake, type RecordedMedia } from '../media-tools/recording/recordedMedia'
import { canRecordTakes, recordTake, type RunningTake } from '../media-tools/recording/takeRecorder'
import { useEditorAuth } from '../services/accountSession'
import { currentEditorShell } from '../services/editorShell'
import { pause } from '../services/pause'
import { fileNameOf } from './fileName'

/** Films the screen while the assistant works. There is one recording at a time in a page. */

interface ScreenRecordingOptions {
  /** Null leaves the choice to the machine. */
  sourceId?: string | null
  fps?: number
  systemAudio?: boolean
  label?: string
}

/** The first frames are encoded a moment after the start, on a busy machine later. */
const WARM_UP_MS = 250
const LONGEST_WARM_UP_MS = 3000
/** Where the browser asks the person what to show. */
const PICKING_MS = 60_000

interface Recording {
  label: string
  stream: MediaStream
  take: RunningTake
}

const recording = shallowRef<Recording | null>(null)
let isStarting = false

export const screenRecordingActive = computed(() => recording.value !== null)
export const screenRecordingLabel = computed(() => recording.value?.label ?? null)
export const screenCaptureStream = computed(() => recording.value?.stream ?? null)

export function canRecordScreen(): boolean {
  const canCapture = typeof navigator.mediaDevices?.getDisplayMedia === 'function'
  return currentEditorShell()?.capabilities.record === true && canCapture && canRecordTakes()
}

/** Answers once frames are being encoded. */
export async function startScreenRecording(options: ScreenRecordingOptions = {}): Promise<void> {
  if (recording.value || isStarting) throw new Error('A recording is already running.')
  if (!canRecordScreen()) throw new Error('This build cannot record the screen.')
  isStarting = true
  try {
    const stream = await openCapture(options)
    recording.value = record(stream, options.label)
  } finally {
    isStarting = false
  }
  const { begun } = recording.value.take
  await Promise.all([pause(WARM_UP_MS), Promise.race([begun, pause(LONGEST_WARM_UP_MS)])])
}

async function openCapture(options: ScreenRecordingOptions): Promise<MediaStream> {
  const { sourceId = null, fps = 30, systemAudio = false } = options
  const { capabilities, prepareCapture } = currentEditorShell() ?? {}
  if (capabilities?.captureSources && prepareCapture) {
    const { ok, reason } = await prepareCapture({ sourceId, systemAudio })
    if (!ok) throw new Error(reason || 'This machine would not start a screen capture.')
  }
  const picked = navigator.mediaDevices.getDisplayMedia({ video: { frameRate: fps }, audio: systemAudio })
  const stream = await Promise.race([picked, pause(PICKING_MS)])
  if (stream instanceof MediaStream) return stream
  void picked.then(stopCapture, () => {}) // a late choice films nothing
  throw new Error(
    'Nobody has chosen what to record. Ask the user to pick a screen when the window asks for one.',
  )
}

function stopCapture(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}

function record(stream: MediaStream, label: string | undefined): Recording {
  const orgId = currentEditorShell()?.connection.orgId ?? ''
  const take = recordTake(stream, { kind: 'video', fileStem: fileNameOf(label || 'screen'), orgId })
  take.finished.catch(() => {}) // whoever stops the recording hears of it
  const { user, reauth } = useEditorAuth()
  watch(
    () => (user.value ?? reauth.value)?.email,
    () => leaveTake(take),
    { once: true },
  )
  // Also when the recorded window closes or the person stops sharing: the take then waits to be fetched.
  void take.ended.then(() => stopCapture(stream))
  return { label: label || 'Screen', stream, take }
}

/** Its person has left, and who comes next is not filmed. The workspace's next project finds the take. */
function leaveTake(take: RunningTake): void {
  if (recording.value?.take !== take) return
  recording.value = null
  take.stop()
  take.finished.then(({ settle }) => settle('unknown')).catch(() => {})
}

/** The take stays until it is discarded, so that a failed upload can be tried again. */
export async function stopScreenRecording(): Promise<RecordedMedia> {
  const running = recording.value
  if (!running) throw new Error('No recording is running.')
  running.take.stop()
  return running.take.finished
}

/** Lets go of the take, and of the screen if it is still being filmed. */
export function discardScreenRecording(): void {
  const running = recording.value
  recording.value = null
  running?.take.stop()
  running?.take.finished.then(dropTake, () => {}) // nothing was recorded
}
