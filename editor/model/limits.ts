import { clamp } from './numbers'
import type { TrackKind } from './types'

export const MIN_CLIP_MS = 120
export const DEFAULT_STILL_MS = 4000
export const MAX_LAYERS_PER_KIND = 50
export const MAX_LOOK_EFFECTS = 4
export const MAX_EXTRA_ASPECTS = 4
export const MIN_FX_MS = 40

/** Keyframes stand at least this far apart, and an edit finds the one that is nearer than this. */
export const KEYFRAME_MIN_GAP_MS = 40

/** Default length of a short entrance or exit. */
export const DEFAULT_CLIP_FX_MS = 600

const MIN_FPS = 12
const MAX_FPS = 120

/** The whole frame rate nearest to the wanted one that a project can have. */
export const soundFps = (fps: number): number => clamp(Math.round(fps), MIN_FPS, MAX_FPS)

export const MIN_SPEED = 0.25
export const MAX_SPEED = 4

export const MIN_TRANSITION_MS = 200
export const MAX_TRANSITION_MS = 3000
export const DEFAULT_TRANSITION_MS = 500

export const MAX_VOICE_CAST = 5

export const MIN_ANIMATE_MS = 500
export const MAX_ANIMATE_MS = 60_000
export const DEFAULT_ANIMATE_MS = 5000
export const MAX_ANIMATE_HTML_BYTES = 512 * 1024
export const MAX_ANIMATE_ASSETS = 12
export const MAX_ANIMATE_MESSAGES = 200

/** Height of a new timeline row, in pixels. */
export const TRACK_HEIGHTS: Record<TrackKind, number> = { video: 88, audio: 68, text: 58 }
