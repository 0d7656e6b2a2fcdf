import { clamp, times } from '../numbers'
import type { ClipTransform, EasingName, Keyframe } from '../types'

export const CAMERA_MOTIONS: readonly { key: string; label: string; icon: string; hint: string }[] = [
  { key: 'handheld', label: 'Handheld', icon: 'mdi-hand-back-right-outline', hint: 'Subtle organic drift' },
  { key: 'shake', label: 'Shake', icon: 'mdi-vibrate', hint: 'Energetic camera shake' },
  { key: 'pulse', label: 'Pulse', icon: 'mdi-heart-pulse', hint: 'Beat-timed zoom pumps' },
  { key: 'punch-in', label: 'Punch-in', icon: 'mdi-magnify-plus-outline', hint: 'Quick zoom for emphasis' },
  { key: 'ken-burns', label: 'Ken Burns', icon: 'mdi-pan', hint: 'Slow cinematic drift' },
  { key: 'sway', label: 'Sway', icon: 'mdi-swap-horizontal', hint: 'Gentle side-to-side float' },
]

/** Stands in for chance, so that a preset always writes the same keyframes. */
export const MOTION_JITTER = [
  0.31, -0.87, 0.55, -0.22, 0.94, -0.61, 0.12, -0.98, 0.73, -0.4, 0.66, -0.15,
] as const

const SHORTEST_MOTION_MS = 400

interface Stage {
  lengthMs: number
  /** The scale at a zoom factor; a main picture only ever zooms in to it. */
  zoom: (factor: number) => number
  /** The scale at which the picture leaves no bars in the frame. */
  cover: number
}

/** A point of the motion: time as a part of the whole, place relative to where the clip lies. */
interface Step {
  at: number
  dx?: number
  dy?: number
  scale: number
  easing?: EasingName
}

const jitter = (index: number) => MOTION_JITTER[index % MOTION_JITTER.length] ?? 0

const shaken =
  (reach: number, factor: number) =>
  ({ zoom }: Stage): Step[] =>
    times(12, i => ({
      at: i / 11,
      dx: jitter(i) * reach,
      dy: jitter(i + 5) * reach * 0.7,
      scale: zoom(factor) * (1 + 0.006 * jitter(i + 5)),
    }))

const motions: Record<string, (stage: Stage) => Step[]> = {
  handheld: shaken(0.6, 1.04),
  shake: shaken(1.8, 1.08),
  pulse: ({ zoom }) =>
    times(12, i =>
      i % 2 === 0
        ? { at: i / 11, scale: zoom(1.02), easing: 'ease-in' }
        : { at: i / 11, scale: zoom(1.02) * 1.055, easing: 'ease-out' },
    ),
  'punch-in': ({ zoom, lengthMs }) => [
    { at: 0, scale: zoom(1), easing: 'ease-out' },
    { at: Math.min(0.25, 900 / lengthMs), scale: zoom(1.14) },
    { at: 1, scale: zoom(1.14) },
  ],
  'ken-burns': ({ zoom, cover }) => [
    { at: 0, dx: -1.5, dy: -1, scale: zoom(1.03 * cover), easing: 'ease-in-out' },
    { at: 1, dx: 1.5, dy: 1, scale: zoom(1.14 * cover) },
  ],
  sway: ({ zoom }) =>
    times(9, i => ({
      at: i / 8,
      dx: 1.2 * Math.sin((2 * Math.PI * i) / 8),
      scale: zoom(1.05),
      easing: 'ease-in-out',
    })),
}

/** The keyframes of a camera motion around the place where a clip lies; none for an unknown key. */
export function motionPresetKeyframes(
  key: string,
  clipMs: number,
  base: ClipTransform,
  isMain: boolean,
  cover = 1,
): Keyframe[] {
  const motion = Object.hasOwn(motions, key) ? motions[key] : undefined
  if (!motion) return []
  const lengthMs = Math.max(SHORTEST_MOTION_MS, Math.round(clipMs))
  const zoom = (factor: number) => (isMain ? Math.max(base.scale, factor) : base.scale * factor)
  return motion({ lengthMs, zoom, cover }).map(({ at, dx = 0, dy = 0, scale, easing = 'linear' }) => ({
    atMs: clamp(Math.round(at * lengthMs), 0, lengthMs),
    xPct: base.xPct + dx,
    yPct: base.yPct + dy,
    scale: Math.max(isMain ? 1 : 0.02, scale),
    easing,
  }))
}

const ORIGIN: ClipTransform = { xPct: 50, yPct: 50, scale: 1 }

const pathOf = (key: string, lengthMs: number) => motionPresetKeyframes(key, lengthMs, ORIGIN, true)

/** The camera motion that keyframes make; none when they are no such motion or were moved since. */
function motionOf(keyframes: readonly Keyframe[], clipMs: number): string | undefined {
  return Object.keys(motions).find(key => isSamePath(keyframes, pathOf(key, clipMs)))
}

/** A camera motion lasts as long as its clip. Answers its keyframes for another length, null for other keyframes. */
export function motionForLength(
  keyframes: readonly Keyframe[],
  fromMs: number,
  toMs: number,
): Keyframe[] | null {
  const key = motionOf(keyframes, fromMs)
  if (!key) return null
  const stretched = pathOf(key, toMs)
  return keyframes.map((keyframe, i) => ({ ...keyframe, atMs: stretched[i]?.atMs ?? keyframe.atMs }))
}

/** The places of a camera motion when the picture fills the frame; null for keyframes that make none. */
export function motionOverFrame(
  keyframes: readonly Keyframe[],
  clipMs: number,
  aspect: number,
): ClipTransform[] | null {
  const key = motionOf(keyframes, clipMs)
  if (!key) return null
  const path = motionPresetKeyframes(key, clipMs, ORIGIN, true, coverOf(aspect))
  return path.map(({ xPct = 50, yPct = 50, scale = 1 }) => ({ xPct, yPct, scale }))
}

/** How much a picture that lies whole in the frame must grow to leave no bars. */
export const coverOf = (aspect: number) => Math.max(aspect, 1 / aspect)

/** Whether both go the same way at the same times, wherever they begin. */
function isSamePath(some: readonly Keyframe[], others: readonly Keyframe[]): boolean {
  const stepsOf = (keyframes: readonly Keyframe[]) =>
    keyframes.map(({ atMs, xPct = 0, yPct = 0 }) => [
      atMs,
      xPct - (keyframes[0]?.xPct ?? 0),
      yPct - (keyframes[0]?.yPct ?? 0),
    ])
  const expected = stepsOf(others).flat()
  return (
    some.length === others.length &&
    stepsOf(some)
      .flat()
      .every((value, i) => Math.abs(value - (expected[i] ?? NaN)) <= 1e-3)
  )
}
