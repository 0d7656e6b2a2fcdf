import { currentEditorShell } from '../../services/editorShell'
import type { RecorderSettings } from './recordingModes'

/** What is being seen and heard, until `release`. */
export interface Capture {
  stream: MediaStream
  /** Its own track, also where the recording has it mixed with the device's sound. Null without one. */
  microphone: MediaStreamTrack | null
  deviceAudio: MediaStreamTrack | null
  /** Why a screen is without the microphone that was wanted. */
  microphoneFailure?: unknown
  /** One sentence about sound of the device itself that could not be had. */
  note: string
  release(): void
}

/** Why there is no sound of the device itself, though it was wanted. */
export class NoDeviceAudio extends Error {}

/** Where no source is listed for our own picker, the browser asks the person what to show. */
export function canPickSources(): boolean {
  const { capabilities, listCaptureSources } = currentEditorShell() ?? {}
  return !!capabilities?.captureSources && !!listCaptureSources
}

export function offersDeviceAudio(): boolean {
  const { capabilities, platform } = currentEditorShell() ?? {}
  return !!capabilities?.systemAudio || platform === 'web'
}

/** Opens what the mode records. Whatever was opened before a failure is closed again. */
export async function openCapture(settings: RecorderSettings): Promise<Capture> {
  const opened: { release(): void }[] = []
  const release = () => opened.forEach(part => part.release())
  const keep = (stream: MediaStream) => {
    const tracks = stream.getTracks()
    opened.push({ release: () => tracks.forEach(track => track.stop()) })
    return stream
  }
  try {
    if (settings.mode === 'camera' || settings.mode === 'audio') {
      const stream = await navigator.mediaDevices.getUserMedia({
        video: settings.mode === 'camera' && cameraRequest(settings),
        audio: microphoneRequest(settings),
      })
      const microphone = soundOf(keep(stream))
      return { stream, microphone, deviceAudio: null, note: '', release }
    }
    const display = await openDisplayCapture(settings, keep)
    const capture = { ...display, microphone: null, deviceAudio: soundOf(display.stream), release }
    if (settings.mode !== 'screen' || !settings.withMicrophone) return capture
    try {
      const { microphone, mixer } = await addMicrophone(display.stream, settings, keep)
      if (mixer) opened.push({ release: () => void mixer.close().catch(() => {}) })
      return { ...capture, microphone }
    } catch (microphoneFailure) {
      return { ...capture, microphoneFailure } // the screen can be recorded without it, if that is wanted
    }
  } catch (error) {
    release()
    throw error
  }
}

const soundOf = (stream: MediaStream) => stream.getAudioTracks()[0] ?? null

const exactly = (deviceId: string) => (deviceId ? { deviceId: { exact: deviceId } } : {})

const microphoneRequest = (settings: RecorderSettings): MediaTrackConstraints => ({
  ...exactly(settings.microphoneId),
  echoCancellation: settings.echoCancellation,
  noiseSuppression: settings.noiseSuppression,
  autoGainControl: settings.autoGain,
  sampleRate: settings.sampleRate,
  channelCount: settings.channels,
})

const cameraRequest = ({ cameraId, resolution, frameRate }: RecorderSettings): MediaTrackConstraints => ({
  ...exactly(cameraId),
  width: { ideal: Math.round((resolution * 16) / 9) },
  height: { ideal: resolution },
  frameRate: { ideal: frameRate },
})

async function openDisplayCapture(
  settings: RecorderSettings,
  keep: (stream: MediaStream) => MediaStream,
): Promise<{ stream: MediaStream; note: string }> {
  const isSoundOnly = settings.mode === 'device'
  const wantsAudio = isSoundOnly || (offersDeviceAudio() && settings.withDeviceAudio)
  const missing = (reason: string) => {
    if (isSoundOnly) throw new NoDeviceAudio(reason)
    return reason
  }
  let note = ''
  const { platform, prepareCapture } = currentEditorShell() ?? {}
  if (prepareCapture) {
    const sourceId = isSoundOnly ? null : settings.sourceId
    // The shell answers the next request with what was prepared last.
    const { ok, systemAudio, reason } = await prepareCapture({ sourceId, systemAudio: wantsAudio })
    if (!ok) throw new Error(reason || 'This machine would not start a screen capture.')
    if (wantsAudio && !systemAudio) note = missing(reason || 'Device audio is not available on this machine.')
  }
  const stream = keep(await navigator.mediaDevices.getDisplayMedia(displayRequest(settings, wantsAudio)))
  if (wantsAudio && stream.getAudioTracks().length === 0) {
    note = missing(noAudioReason(platform))
  }
  return { stream, note }
}

function noAudioReason(platform?: string): string {
  if (platform === 'web')
    return 'This browser only shares audio from a tab or window — pick one and tick “Share audio”.'
  return canPickSources()
    ? 'This machine started the capture without any device audio.'
    : 'The screen is shared without its sound. Choose it again and switch on “Share with system audio”.'
}

const deviceAudioRequest = ({ channels, sampleRate }: RecorderSettings): MediaTrackConstraints => ({
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  channelCount: channels,
  sampleRate,
})

/** The compiler's table of the browser lacks the last. */
interface DisplayRequest extends DisplayMediaStreamOptions {
  systemAudio: 'include' | 'exclude'
}

const displayRequest = (settings: RecorderSettings, wantsAudio: boolean): DisplayRequest => ({
  // The browser's picker opens on the screens, whose sound can be shared too.
  video: { displaySurface: 'monitor', ...(settings.mode === 'screen' && { frameRate: settings.frameRate }) },
  audio: wantsAudio && deviceAudioRequest(settings),
  systemAudio: wantsAudio ? 'include' : 'exclude',
})

/** The film gets one sound track: the microphone, mixed with the device's own sound where there is any. */
async function addMicrophone(
  stream: MediaStream,
  settings: RecorderSettings,
  keep: (stream: MediaStream) => MediaStream,
): Promise<{ microphone: MediaStreamTrack; mixer?: AudioContext }> {
  const microphone = soundOf(
    keep(await navigator.mediaDevices.getUserMedia({ audio: microphoneRequest(settings) })),
  )
  const deviceTrack = soundOf(stream)
  if (!microphone) throw new Error('it gives no sound')
  if (!deviceTrack) {
    stream.addTrack(microphone)
    return { microphone }
  }
  const { track, mixer } = mixAudioTracks([deviceTrack, microphone])
  stream.removeTrack(deviceTrack)
  stream.addTrack(track)
  return { microphone, mixer }
}

function mixAudioTracks(tracks: readonly MediaStreamTrack[]): {
  track: MediaStreamTrack
  mixer: AudioContext
} {
  const mixer = new AudioContext()
  const mix = mixer.createMediaStreamDestination()
  for (const track of tracks) mixer.createMediaStreamSource(new MediaStream([track])).connect(mix)
  const [track] = mix.stream.getAudioTracks()
  if (!track) throw new Error('The browser mixes no sound.')
  return { track, mixer }
}
