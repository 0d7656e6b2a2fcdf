import { clipEndMs } from './media'
import type { EditorClip } from './types'

export const CLIP_TRANSITIONS: readonly { key: string; label: string; icon: string }[] = [
  { key: 'fade', label: 'Fade', icon: 'mdi-transition-masked' },
  { key: 'dissolve', label: 'Dissolve', icon: 'mdi-blur' },
  { key: 'fade-black', label: 'Dip to black', icon: 'mdi-brightness-3' },
  { key: 'fade-white', label: 'Dip to white', icon: 'mdi-brightness-7' },
  { key: 'flash', label: 'Flash', icon: 'mdi-flash' },
  { key: 'slide-left', label: 'Slide left', icon: 'mdi-arrow-left-bold-box-outline' },
  { key: 'slide-right', label: 'Slide right', icon: 'mdi-arrow-right-bold-box-outline' },
  { key: 'slide-up', label: 'Slide up', icon: 'mdi-arrow-up-bold-box-outline' },
  { key: 'slide-down', label: 'Slide down', icon: 'mdi-arrow-down-bold-box-outline' },
  { key: 'wipe-left', label: 'Wipe left', icon: 'mdi-chevron-triple-left' },
  { key: 'wipe-right', label: 'Wipe right', icon: 'mdi-chevron-triple-right' },
  { key: 'wipe-up', label: 'Wipe up', icon: 'mdi-chevron-triple-up' },
  { key: 'wipe-down', label: 'Wipe down', icon: 'mdi-chevron-triple-down' },
  { key: 'circle-open', label: 'Circle open', icon: 'mdi-circle-expand' },
  { key: 'circle-close', label: 'Circle close', icon: 'mdi-circle-slice-8' },
  { key: 'zoom-in', label: 'Zoom in', icon: 'mdi-magnify-plus-outline' },
  { key: 'pixelize', label: 'Pixelize', icon: 'mdi-view-grid-outline' },
  { key: 'radial', label: 'Clock wipe', icon: 'mdi-clock-outline' },
]

/** Names of FFmpeg's cross-fade filter; it has none for the flash. */
export const XFADE_NAMES: Readonly<Record<string, string>> = {
  fade: 'fade',
  dissolve: 'dissolve',
  'fade-black': 'fadeblack',
  'fade-white': 'fadewhite',
  flash: 'custom',
  'slide-left': 'slideleft',
  'slide-right': 'slideright',
  'slide-up': 'slideup',
  'slide-down': 'slidedown',
  'wipe-left': 'wipeleft',
  'wipe-right': 'wiperight',
  'wipe-up': 'wipeup',
  'wipe-down': 'wipedown',
  'circle-open': 'circleopen',
  'circle-close': 'circleclose',
  'zoom-in': 'zoomin',
  pixelize: 'pixelize',
  radial: 'radial',
}

/** Through white: 255 in the luma plane, 128 in the chroma planes. P runs from 1 down to 0. */
const WHITE = 'if(eq(PLANE,0),255,128)'
const FLASH = `if(gt(P,0.5),A+(${WHITE}-A)*(1-P)*2,B+(${WHITE}-B)*P*2)`

/** The option text for a name of `XFADE_NAMES`. */
export function xfadeFilter(name: string): string {
  return name === 'custom' ? `transition=custom:expr='${FLASH}'` : `transition=${name}`
}

/** Clips nearer than this to each other meet in a cut. */
export const CUT_TOLERANCE_MS = 24

type Placed = Pick<EditorClip, 'startMs' | 'durationMs' | 'transitionAfter'>

export function isCut(left: Placed, right: Placed): boolean {
  return Math.abs(right.startMs - clipEndMs(left)) < CUT_TOLERANCE_MS
}

export interface TransitionWindow {
  type: string
  durationMs: number
  startMs: number
  endMs: number
}

/** When the transition from a clip into the next one of its layer runs: centred on the cut, or null. */
export function transitionWindow(left: Placed, next: Placed | undefined): TransitionWindow | null {
  const transition = left.transitionAfter
  if (!transition || !next || !isCut(left, next)) return null
  const durationMs = Math.min(transition.durationMs, left.durationMs, next.durationMs)
  if (!(durationMs > 0)) return null
  const cutMs = clipEndMs(left)
  return { type: transition.type, durationMs, startMs: cutMs - durationMs / 2, endMs: cutMs + durationMs / 2 }
}
