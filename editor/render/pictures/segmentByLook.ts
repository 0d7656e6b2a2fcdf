import { clamp, times } from '../../model/numbers'
import type { EditorClip } from '../../model/types'

/** A stretch of the timeline, and the clip time at which the clip looks as it does throughout. */
export interface LookSlice {
  startMs: number
  endMs: number
  localMs: number
}

const SLICES_PER_SECOND = 15
export const MOST_SLICES = 4500

/** Cuts a clip into equal slices short enough that a change looks smooth. */
export function lookSlices({ startMs, durationMs }: EditorClip, most: number): LookSlice[] {
  const count = clamp(Math.ceil((durationMs / 1000) * SLICES_PER_SECOND), 1, most)
  const edge = (i: number) => (i === count ? durationMs : (durationMs * i) / count)
  return times(count, i => ({
    startMs: startMs + edge(i),
    endMs: startMs + edge(i + 1),
    localMs: (edge(i) + edge(i + 1)) / 2,
  }))
}

/** Such a stretch, with the key of its look. */
export interface LookRun extends LookSlice {
  key: string
}

/** A look without differences that nobody can see: each costs a picture or a filter, and a render can have only so many. */
function coarse(key: string): string {
  return key
    .replace(/#[\da-f]{6,8}\b/gi, color =>
      color.replace(/[\da-f]{2}/gi, channel => String(parseInt(channel, 16) >> 2).padStart(2, '0')),
    )
    .replace(/\d+\.\d+/g, number => Number(number).toFixed(2))
}

/** The stretches in which a clip's look, told by a key, stays the same to the eye. */
export function segmentByLook(
  clip: EditorClip,
  keyAt: (localMs: number) => string,
  most = MOST_SLICES,
): LookRun[] {
  const runs: LookRun[] = []
  for (const slice of lookSlices(clip, most)) {
    const key = coarse(keyAt(slice.localMs))
    const run = runs.at(-1)
    if (run?.key === key) run.endMs = slice.endMs
    else runs.push({ ...slice, key })
  }
  return runs
}

/** Draws the pictures of a clip's looks; one that comes back is not drawn again. */
export function drawnLooks<Picture extends { startMs: number; endMs: number }>(
  runs: readonly LookRun[],
  draw: (run: LookRun) => Picture[],
): Picture[] {
  const drawn = new Map<string, Picture[]>()
  return runs.flatMap(run => {
    const { key, startMs, endMs } = run
    const pictures = drawn.get(key) ?? draw(run)
    drawn.set(key, pictures)
    return pictures.map(picture => ({ ...picture, startMs, endMs }))
  })
}
