/*
 * Cuts a clip's keyframes down to a span of its time while its movement stays the same.
 * `keyframesOfPart` puts a keyframe on each edge that has keyframes beyond it, drops what lies
 * outside and counts time from the new start. The added keyframes take their values from
 * `channelsOf`, and the easing they interrupt is split in two, one piece for each side. The clip
 * and its keyframes are not modified; changed keyframes are new objects.
 */
import { colorAt, fillAt } from '../look/fill'
import { layerEffectsAt } from '../look/layerEffects'
import { shapeStyleAt } from '../look/shapeStyle'
import { splitEasing } from '../motion/easingPieces'
import { channelAt, channelEasing, hasOwnChannelEasing, inTimeOrder } from '../motion/keyframes'
import { transformAt } from '../motion/transform'
import type { Easing, EditorClip, Keyframe } from '../types'
import { eqAt, frameAt, gradeAt, volumeAt } from './valuesAt'

type ValueKey = Exclude<keyof Keyframe, 'atMs' | 'easing' | 'curve' | 'eases' | 'hold'>

/** A keyed value of a clip, and the name that its easing goes by. */
interface Channel {
  key: ValueKey
  name: string
  /** Whether a keyframe without the value is passed over. Otherwise the clip's own value holds there. */
  skips?: true
  at: (clipMs: number) => Keyframe[ValueKey]
}

function channelsOf(clip: EditorClip, isMain: boolean): Channel[] {
  // Shapes are placed like overlays even on the main layer, which is also why their scale goes by
  // the easing name `size` and not `zoom` below.
  const place = (clipMs: number) => transformAt(clip, clipMs, isMain && !clip.shape)
  const number = (key: 'xPct' | 'yPct' | 'opacity' | 'fontSizePct', name: string): Channel => ({
    key,
    name,
    skips: true,
    at: clipMs => channelAt(clip, keyframe => keyframe[key], clipMs, name),
  })
  // In text a keyframe without a position is passed over, while in other clips the clip's own
  // position holds there. Both coordinates share one easing name.
  const position: Channel[] = clip.text
    ? [number('xPct', 'position'), number('yPct', 'position')]
    : [
        { key: 'xPct', name: 'position', at: clipMs => place(clipMs).xPct },
        { key: 'yPct', name: 'position', at: clipMs => place(clipMs).yPct },
      ]
  return [
    ...position,
    { key: 'scale', name: isMain && !clip.shape ? 'zoom' : 'size', at: clipMs => place(clipMs).scale },
    { key: 'rotateDeg', name: 'rotation', at: clipMs => place(clipMs).rotateDeg },
    number('opacity', 'opacity'),
    number('fontSizePct', 'textSize'),
    { key: 'color', name: 'color', skips: true, at: clipMs => colorAt(clip, clipMs) },
    { key: 'gradient', name: 'gradient', skips: true, at: clipMs => fillAt(clip, clipMs).gradient },
    { key: 'effects', name: 'effects', skips: true, at: clipMs => layerEffectsAt(clip, clipMs) ?? {} },
    { key: 'shape', name: 'shape', skips: true, at: clipMs => shapeStyleAt(clip, clipMs) ?? undefined },
    { key: 'frame', name: 'frame', at: clipMs => frameAt(clip, clipMs) },
    { key: 'grade', name: 'grade', at: clipMs => gradeAt(clip, clipMs) ?? undefined },
    { key: 'volume', name: 'volume', at: clipMs => volumeAt(clip, clipMs) },
    { key: 'eq', name: 'eq', at: clipMs => eqAt(clip, clipMs) ?? undefined },
  ]
}

/** The clip's keyframes with one more, or a fuller one, at a time, where it changes nothing. */
function withKeyframeAt(clip: EditorClip, atMs: number, isMain: boolean): Keyframe[] {
  const keyframes = inTimeOrder(clip.keyframes)
  const existing = keyframes.find(keyframe => keyframe.atMs === atMs)
  const earlier = keyframes.filter(keyframe => keyframe.atMs < atMs)
  const later = keyframes.filter(keyframe => keyframe.atMs > atMs)
  const previous = earlier.at(-1)
  const next = later[0]
  // The share of the way at which the cut falls: between 1000 and 3000, a cut at 1500 gives 0.25.
  const progress = (from: Keyframe, to: Keyframe) => (atMs - from.atMs) / (to.atMs - from.atMs)

  let added: Keyframe = existing ?? { atMs, easing: 'linear' }
  /** Earlier keyframes with the first piece of their easings. */
  const shortened = new Map<Keyframe, Keyframe>()
  // A keyframe's easing governs the way to the next one, so a cut between two leaves the first
  // piece with the earlier and gives the second to the new one. A keyframe already at this time
  // splits nothing.
  if (previous && next && !existing) {
    // The old curve is taken out first, or it would remain if the first piece brought none of its
    // own.
    const { curve: _, ...plain } = previous
    const [before, after] = splitEasing(channelEasing(previous, ''), progress(previous, next))
    shortened.set(previous, { ...plain, ...before })
    added = { atMs, ...after }
  }

  for (const { key, name, skips, at } of channelsOf(clip, isMain)) {
    const has = (keyframe: Keyframe) => keyframe[key] !== undefined
    // Values that no keyframe holds stay static on the clip. An existing keyframe is filled in
    // only for channels that would pass over it, because in the others its missing value already
    // means the clip's own.
    if (!keyframes.some(has) || (existing && (has(existing) || !skips))) continue
    added = { ...added, [key]: at(atMs) }

    // A channel that skips may span several keyframes. With opacity keyed at 0 and 4000 and only
    // scale at 2000, a cut at 3000 lies 0.75 along the way for opacity, but 0.5 between its direct
    // neighbours.
    const from = skips ? earlier.findLast(has) : previous
    const to = skips ? later.find(has) : next
    // With no keyed value on one side there is no way between two values, so the value alone is
    // enough.
    if (!from || !to) continue
    // The general easing was split for exactly this stretch above, so a separate easing would only
    // repeat it.
    const easesLikeTheRest = !existing && from === previous && to === next && !hasOwnChannelEasing(from, name)
    if (easesLikeTheRest) continue
    // Taken from the original keyframe, not the shortened one. Otherwise `yPct` would split the
    // position easing a second time after `xPct`.
    const [before, after] = splitEasing(channelEasing(from, name), progress(from, to))
    shortened.set(from, withOwnEasing(shortened.get(from) ?? from, name, before))
    added = withOwnEasing(added, name, after)
  }
  // The keyframe at this time, if there was one, is in neither list, so `added` takes its place
  // without a duplicate.
  return [...earlier.map(keyframe => shortened.get(keyframe) ?? keyframe), added, ...later]
}

const withOwnEasing = (keyframe: Keyframe, name: string, easing: Easing): Keyframe => ({
  ...keyframe,
  eases: { ...keyframe.eases, [name]: easing },
})

/** The keyframes of the part of a clip between two of its times, in which everything moves as before. */
export function keyframesOfPart(
  clip: EditorClip,
  fromMs: number,
  toMs: number,
  isMain: boolean,
): Keyframe[] | undefined {
  let keyframes = clip.keyframes
  // The start comes first and the end works on its result. For keyframes at 0 and 4000 and the
  // part from 1000 to 3000, the first split is at 0.25 and the second at 2000 / 3000 of what
  // remains, leaving keyframes at 0 and 2000.
  if (keyframes?.some(({ atMs }) => atMs < fromMs)) keyframes = withKeyframeAt(clip, fromMs, isMain)
  if (keyframes?.some(({ atMs }) => atMs > toMs))
    keyframes = withKeyframeAt({ ...clip, keyframes }, toMs, isMain)
  // Both edges are kept, since the keyframes just added lie exactly on them. A clip without
  // keyframes gives undefined.
  return keyframes
    ?.filter(({ atMs }) => atMs >= fromMs && atMs <= toMs)
    .map(keyframe => ({ ...keyframe, atMs: keyframe.atMs - fromMs }))
}
