import type { Ask, AskWithProgress, Subscribe } from './call'
import type { LocalMediaFile } from './localMedia'
import type { Refused } from './localRender'

export interface AnimateAsset {
  /** Up to 32 lower-case letters, digits, "_" and "-". */
  token: string
  /** A `tovu-local://` or https address. */
  url: string
  mimeType?: string
}

interface AnimateDocument {
  document: string
  width: number
  height: number
  fps: number
  durationMs: number
  assets: AnimateAsset[]
}

export interface AnimateRenderRequest extends AnimateDocument {
  clipId: string
  label?: string
}

export interface AnimateFrameRequest extends AnimateDocument {
  atMs: number
}

export interface AnimateProgress {
  phase: 'engine' | 'loading' | 'capturing' | 'encoding' | 'done'
  /** 0 to 1. */
  fraction: number
  frame?: number
  frames?: number
}

export type AnimateRenderResult =
  | {
      ok: true
      file: LocalMediaFile
      durationMs: number
      width: number
      height: number
      frames: number
      alpha: boolean
    }
  | (Refused & { cancelled?: boolean })

export type AnimateFrameResult = { ok: true; dataUrl: string } | Refused

/** A medium that only the page has. */
interface LentMedia {
  data: Uint8Array
  name: string
}

/** A chat message for the assistants that listen on the channel. */
export interface ChannelMessage {
  text: string
  meta?: Record<string, string>
  clipId?: string
  chatId?: string
}

export interface AnimateCalls {
  'tovu:animate-render': (request: AnimateRenderRequest) => AnimateRenderResult
  'tovu:animate-frame': (request: AnimateFrameRequest) => AnimateFrameResult
  'tovu:animate-cancel': () => void
  'tovu:animate-lend': (media: LentMedia) => LocalMediaFile | null
  'tovu:animate-relink': (clipId: string) => LocalMediaFile | null
  'tovu:animate-channel-push': (message: ChannelMessage) => { listeners: number }
  'tovu:animate-channel-listeners': () => number
}

export interface AnimatePushes {
  'tovu:animate-progress': AnimateProgress
  'tovu:animate-channel-listeners': number
}

export interface AnimateMethods {
  render: AskWithProgress<AnimateCalls['tovu:animate-render'], AnimateProgress>
  frame: Ask<AnimateCalls['tovu:animate-frame']>
  cancel: Ask<AnimateCalls['tovu:animate-cancel']>
  /** Until the application ends, animations find it at the address that is answered. */
  lend: Ask<AnimateCalls['tovu:animate-lend']>
  /** The clip's newest rendered footage, granted afresh. */
  relink: Ask<AnimateCalls['tovu:animate-relink']>
  channelPush: Ask<AnimateCalls['tovu:animate-channel-push']>
  channelListeners: Ask<AnimateCalls['tovu:animate-channel-listeners']>
  onChannelListeners: Subscribe<number>
}
