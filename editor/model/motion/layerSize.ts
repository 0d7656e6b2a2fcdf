import type { ClipTransform, EditorClip, Keyframe } from '../types'
import { motionOverFrame } from './cameraMotions'
import { clampTransform, defaultTransform } from './transform'

type Placed = Pick<EditorClip, 'durationMs' | 'keyframes' | 'transform' | 'animatedKeys'>

/** What keyframes call the size of a picture on the main layer, and elsewhere. */
const [ON_MAIN, ELSEWHERE] = ['zoom', 'size'] as const

/** Easings that a keyframe has under the new name belong to no value, and give way. */
function renameSize(clip: Placed, from: string, to: string): void {
  const renamed = (names: string[]) =>
    names.filter(name => name !== to).map(name => (name === from ? to : name))
  if (clip.animatedKeys) clip.animatedKeys = renamed(clip.animatedKeys)
  clip.keyframes = clip.keyframes?.map(keyframe => {
    const { hold, eases } = keyframe
    const { [to]: _, [from]: ownEasing, ...others } = eases ?? {}
    return {
      ...keyframe,
      ...(hold && { hold: renamed(hold) }),
      ...(eases && { eases: { ...others, ...(ownEasing && { [to]: ownEasing }) } }),
    }
  })
}

/**
 * Gives a main picture that goes to another layer the size it had: there the scale is its width, while on the main
 * layer it fits into the frame. `aspect` is its own width by height, in units of the frame's.
 */
export function keepMainSize(clip: Placed, aspect: number): void {
  const fit = Math.min(1, aspect)
  const place = clip.transform ?? defaultTransform(true)
  clip.transform = { ...place, scale: place.scale * fit }
  if (!clip.keyframes) return
  clip.keyframes = clip.keyframes.map(keyframe =>
    keyframe.scale === undefined ? keyframe : { ...keyframe, scale: keyframe.scale * fit },
  )
  renameSize(clip, ON_MAIN, ELSEWHERE)
}

/** Has a picture that comes to the main layer fill the frame, as every picture does there. */
export function fillFrame(clip: Placed, aspect: number): void {
  const { transform, keyframes, durationMs } = clip
  if (transform) clip.transform = clampTransform(transform, true)
  if (!keyframes) return
  const motion = keyframes.some(isSmaller) ? motionOverFrame(keyframes, durationMs, aspect) : null
  clip.keyframes = keyframes.map((keyframe, i) => ({
    ...keyframe,
    ...(motion?.[i] ?? withinFrame(keyframe)),
  }))
  renameSize(clip, ELSEWHERE, ON_MAIN)
}

const isSmaller = ({ scale = 1 }: { scale?: number }) => scale < 1

/** Whether a picture of the main layer leaves a part of the frame empty, as earlier versions let it. */
export function isSmallerThanFrame({ transform, keyframes = [] }: Placed): boolean {
  return keyframes.some(isSmaller) || (transform !== undefined && isSmaller(transform))
}

function withinFrame({ xPct, yPct, scale }: Keyframe): Partial<ClipTransform> {
  if (xPct === undefined && yPct === undefined && scale === undefined) return {}
  return clampTransform({ xPct: xPct ?? 50, yPct: yPct ?? 50, scale: scale ?? 1 }, true)
}
