import type { Ask } from './call'

export type CaptureKind = 'screen' | 'window'

export interface CaptureSource {
  id: string
  name: string
  kind: CaptureKind
  thumbnailDataUrl?: string
  appIconDataUrl?: string
}

export interface CaptureChoice {
  sourceId: string | null
  systemAudio: boolean
}

interface CaptureReadiness {
  ok: boolean
  /** Whether the device's own sound will really come. */
  systemAudio: boolean
  reason?: string
}

export interface SystemAudioSupport {
  ok: boolean
  reason?: string
}

export interface CaptureCalls {
  'tovu:capture-sources': (types?: CaptureKind[]) => CaptureSource[]
  'tovu:prepare-capture': (choice: CaptureChoice) => CaptureReadiness
  'tovu:system-audio-support': () => SystemAudioSupport
}

export interface CaptureMethods {
  listCaptureSources(options?: { types?: CaptureKind[] }): Promise<CaptureSource[]>
  /** Await this before asking the browser for a display: it settles what the next request gets. */
  prepareCapture: Ask<CaptureCalls['tovu:prepare-capture']>
  systemAudioSupport: Ask<CaptureCalls['tovu:system-audio-support']>
}
