/*
 * Works out a centred box, in percent of the frame, for each known extra format whose shape
 * differs from the frame's.
 */
import { ASPECT_PRESETS } from '../../model/aspects'
import type { AspectKey } from '../../model/types'
import type { Size } from '../stageContract'

interface AspectGuide {
  key: AspectKey
  style: { left: string; top: string; width: string; height: string }
}

/** What a further export in another format keeps of the frame; formats like the frame's own need no guide. */
export function aspectGuides(frame: Size, extraAspects: readonly AspectKey[]): AspectGuide[] {
  return extraAspects.flatMap(key => {
    const preset = ASPECT_PRESETS.find(candidate => candidate.key === key)
    if (!preset) return []
    const aspect = preset.width / preset.height
    const ownAspect = frame.width / frame.height
    if (Math.abs(ownAspect - aspect) < 0.01) return []
    // One side fills the frame and the other shrinks: 9:16 (0.5625) in 1920×1080 (1.778) gives a
    // width of 31.6 and a raw height of 316, cut to 100, so the box starts 34.2 from the left.
    const width = Math.min(100, (100 * aspect) / ownAspect)
    const height = Math.min(100, (100 * ownAspect) / aspect)
    const percent = (value: number) => `${value}%`
    const [left, top] = [(100 - width) / 2, (100 - height) / 2]
    return [
      {
        key,
        style: { left: percent(left), top: percent(top), width: percent(width), height: percent(height) },
      },
    ]
  })
}
