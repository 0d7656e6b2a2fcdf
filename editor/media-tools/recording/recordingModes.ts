import type { TakeKind } from '../../../bridge/recording'

export type RecordingMode = 'camera' | 'screen' | 'audio' | 'device'

interface ModeFacts {
  label: string
  icon: string
  kind: TakeKind
  /** Begins the name of the file. */
  fileStem: string
}

export const RECORDING_MODES: Record<RecordingMode, ModeFacts> = {
  camera: { label: 'Camera + Mic', icon: 'mdi-video-outline', kind: 'video', fileStem: 'camera' },
  screen: { label: 'Screen', icon: 'mdi-monitor', kind: 'video', fileStem: 'screen' },
  audio: { label: 'Voiceover', icon: 'mdi-microphone', kind: 'audio', fileStem: 'voiceover' },
  device: { label: 'Device audio', icon: 'mdi-volume-high', kind: 'audio', fileStem: 'device-audio' },
}

export interface RecorderSettings {
  mode: RecordingMode
  /** Device ids; empty for the system's default. */
  cameraId: string
  microphoneId: string
  /** A screen or window of our own picker. */
  sourceId: string | null
  withDeviceAudio: boolean
  withMicrophone: boolean
  /** Height of the camera's picture in pixels. */
  resolution: number
  frameRate: number
  sampleRate: number
  channels: number
  echoCancellation: boolean
  noiseSuppression: boolean
  autoGain: boolean
  countdown: boolean
}

/** Whether a microphone is part of what is recorded. */
export const usesMicrophone = ({ mode, withMicrophone }: RecorderSettings): boolean =>
  mode === 'screen' ? withMicrophone : mode !== 'device'

/** What an open capture can't take on any more: whoever changes it has to open another one. */
export function qualityOf(settings: RecorderSettings): string {
  const { mode, resolution, frameRate, sampleRate, channels } = settings
  const { echoCancellation, noiseSuppression, autoGain } = settings
  return JSON.stringify([
    mode === 'camera' && resolution,
    RECORDING_MODES[mode].kind === 'video' && frameRate,
    [sampleRate, channels],
    usesMicrophone(settings) && [echoCancellation, noiseSuppression, autoGain],
  ])
}

export const firstSettings = (): RecorderSettings => ({
  mode: 'camera',
  cameraId: '',
  microphoneId: '',
  sourceId: null,
  withDeviceAudio: true,
  withMicrophone: true,
  resolution: 1080,
  frameRate: 30,
  sampleRate: 48000,
  channels: 2,
  echoCancellation: true,
  noiseSuppression: true,
  autoGain: true,
  countdown: true,
})
