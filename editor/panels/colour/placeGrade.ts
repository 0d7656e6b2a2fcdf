import { clipEndMs } from '../../model/media'
import { clamp } from '../../model/numbers'
import type { CompositionStore } from '../../model/store'
import type { ColorGrade, LookEffect } from '../../model/types'
import { writeGrade } from '../editing/keyedWrites'

/** Gives a clip the colours that were worked out for it, whatever has been selected since. */
export function placeGrade(
  comp: CompositionStore,
  clipId: string,
  playheadMs: number,
  grade: ColorGrade,
  effects: LookEffect[] = [],
): void {
  const clip = comp.clipById(clipId)
  if (!clip) return
  comp.asOneStep(() => {
    if (comp.selectedClip?.id === clipId) {
      writeGrade(comp, clip, clamp(playheadMs, clip.startMs, clipEndMs(clip)), grade)
    } else {
      comp.setClipColor(clipId, grade) // a keyframe can only be written in the clip that is selected
    }
    if (effects.length > 0) comp.setEffects(clipId, effects)
  })
}
