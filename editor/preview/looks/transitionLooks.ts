import { transitionWindow, type TransitionWindow } from '../../model/clipTransitions'
import { clamp, smoothstep } from '../../model/numbers'
import type { EditorClip } from '../../model/types'

/** How one of the two pictures of a transition is shown. */
export interface FrameLook {
  opacity: number
  transform?: string
  clipPath?: string
  mask?: string
}

export interface TransitionLook {
  from: FrameLook
  to: FrameLook
  /** A colour over both pictures. */
  veil: { color: string; opacity: number } | null
  /** The incoming picture lies under the outgoing one. */
  incomingBelow: boolean
  /** Block size in percent of the stage height. */
  pixelPct: number
}

interface ActiveTransition {
  from: EditorClip
  to: EditorClip
  span: TransitionWindow
  progress: number
}

const PIXELIZE_MAX_PCT = 6

/** Zooming would go on to a single point, which no renderer survives. */
const MAX_ZOOM = 2000

export function transitionProgress(
  { startMs, endMs, durationMs }: TransitionWindow,
  timeMs: number,
): number | null {
  return timeMs < startMs || timeMs >= endMs ? null : clamp((timeMs - startMs) / durationMs, 0, 1)
}

/** The transition that runs at a time between clips in start order. */
export function activeTransition(clips: readonly EditorClip[], timeMs: number): ActiveTransition | null {
  for (const [i, from] of clips.entries()) {
    const to = clips[i + 1]
    const span = to && transitionWindow(from, to)
    const progress = span ? transitionProgress(span, timeMs) : null
    if (to && span && progress !== null) return { from, to, span, progress }
  }
  return null
}

const percent = (part: number) => `${(part * 100).toFixed(3)}%`

const slide = (axis: 'X' | 'Y', direction: 1 | -1) => (p: number) => ({
  from: { opacity: 1, transform: `translate${axis}(${percent(direction * p)})` },
  to: { opacity: 1, transform: `translate${axis}(${percent(direction * (p - 1))})` },
})

/** The sides are the hidden parts of the incoming picture. */
const wipe = (sides: (hidden: string) => string) => (p: number) => ({
  to: { opacity: 1, clipPath: `inset(${sides(percent(1 - p))})` },
})

/** A circle of 100 % reaches the corners. */
const circle = (radius: string) =>
  `radial-gradient(circle at 50% 50%, #000 0 ${radius}, transparent ${radius})`

/** From one picture to the other at the middle, while something else hides the change. */
const swap = (p: number) => ({
  from: { opacity: p < 0.5 ? 1 : 0 },
  to: { opacity: p < 0.5 ? 0 : 1 },
})

/** 0 at both ends, 1 in the middle. */
const peak = (p: number) => 1 - Math.abs(2 * p - 1)

const crossFade = (p: number) => ({ to: { opacity: p } })

const looks: Record<string, (p: number) => Partial<TransitionLook>> = {
  'fade-black': p => ({
    from: { opacity: 1 - clamp(2 * p, 0, 1) },
    to: { opacity: clamp(2 * p - 1, 0, 1) },
  }),
  'fade-white': p => ({ ...swap(p), veil: { color: '#ffffff', opacity: peak(p) } }),
  flash: p => ({ ...swap(p), veil: { color: '#ffffff', opacity: peak(p) ** 0.45 } }),
  'slide-left': slide('X', -1),
  'slide-right': slide('X', 1),
  'slide-up': slide('Y', -1),
  'slide-down': slide('Y', 1),
  'wipe-left': wipe(hidden => `0 0 0 ${hidden}`),
  'wipe-right': wipe(hidden => `0 ${hidden} 0 0`),
  'wipe-up': wipe(hidden => `${hidden} 0 0 0`),
  'wipe-down': wipe(hidden => `0 0 ${hidden} 0`),
  'circle-open': p => ({ to: { opacity: 1, mask: circle(percent(p)) } }),
  'circle-close': p => ({ from: { opacity: 1, mask: circle(percent(1 - p)) }, incomingBelow: true }),
  // The outgoing picture rushes towards the viewer, then the incoming one fades in, as the renderer draws it.
  'zoom-in': p => ({
    from: { opacity: 1, transform: `scale(${zoomOf(p).toFixed(4)})` },
    to: { opacity: smoothstep(clamp(2 * p - 1, 0, 1)) },
  }),
  pixelize: p => ({ ...swap(p), pixelPct: peak(p) * PIXELIZE_MAX_PCT }),
  radial(p) {
    const angle = `${(p * 360).toFixed(2)}deg`
    const mask = `conic-gradient(from 0deg at 50% 50%, #000 0 ${angle}, transparent ${angle})`
    return { to: { opacity: 1, mask } }
  },
}

function zoomOf(p: number): number {
  const shown = smoothstep(clamp(1 - 2 * p, 0, 1))
  return Math.min(MAX_ZOOM, 1 / Math.max(shown, 1e-6))
}

/** Types that are not listed, fade and dissolve among them, fade one picture into the other. */
export function transitionStyles(type: string, progress: number): TransitionLook {
  const look = Object.hasOwn(looks, type) ? looks[type] : undefined
  return {
    from: { opacity: 1 },
    to: { opacity: 1 },
    veil: null,
    incomingBelow: false,
    pixelPct: 0,
    ...(look ?? crossFade)(clamp(progress, 0, 1)),
  }
}
