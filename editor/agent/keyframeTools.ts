/*
 * Lists, removes and retimes the keyframes of a clip, or clears them all. Each tool finds the clip
 * first, turns timeline times into clip times by subtracting the clip's start, and adds the start
 * again for what it reports. The tools that edit go through the composition store, then bring the
 * changed clip or moment into view and describe the clip as it stands afterwards. Listing only
 * reads, and gives the times that the removing and moving tools ask for.
 */
import { inTimeOrder } from '../model/motion/keyframes'
import { timecode } from '../model/time'
import type { Keyframe } from '../model/types'
import { requireNumber, requireString } from './arguments'
import { describeClip } from './describe'
import { quoted, requireClip, requireProject, revealClip } from './openProject'
import { number, record, text } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'

/** Assistants name keyframes by their time on the timeline; the store counts from the start of the clip. */

const AT_MS = number('Timeline position of the keyframe, from `list_keyframes`.')

export const clearMotion: ToolRecord = {
  name: 'clear_motion',
  title: 'Remove a clip’s animation',
  description:
    'Takes every keyframe off a clip and leaves it where its own position puts it, for when a movement was the wrong choice and the shot should sit still.',
  inputSchema: record({ clip_id: text() }, ['clip_id']),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    comp.clearKeyframes(id)
    // Looks the clip up again by id, so that what is revealed is its state after the clearing.
    revealClip(context, comp.clipById(id))
    return toolOk(`${quoted(label)} no longer moves.`, { clip: describeClip(comp, id) })
  },
}

/**
 * Gives both clocks: in a clip that starts at 4000, a keyframe stored at 1500 has `intoClipMs`
 * 1500 and `atMs` 5500. Only `atMs` fits the arguments of the other tools.
 */
function keyframeRow(keyframe: Keyframe, clipStartMs: number) {
  const { atMs, xPct, yPct, scale, easing, curve, hold = [], eases } = keyframe
  const { opacity, volume, fontSizePct, color } = keyframe
  // Held properties take the same form as single easings, so a reader finds both under `eases`.
  // Where a property appears in both, the entry from `eases` wins because it is spread last. With
  // neither, the field is left out.
  const held = Object.fromEntries(hold.map(name => [name, { easing: 'hold' }]))
  const onTimelineMs = clipStartMs + atMs
  return {
    intoClipMs: Math.round(atMs),
    atMs: Math.round(onTimelineMs),
    at: timecode(onTimelineMs),
    xPct,
    yPct,
    scale,
    easing,
    curve,
    ...((eases || hold.length > 0) && { eases: { ...held, ...eases } }),
    opacity,
    volume,
    fontSizePct,
    color,
  }
}

export const listKeyframes: ToolRecord = {
  name: 'list_keyframes',
  title: 'What is animated on this clip',
  description:
    'Every keyframe of a clip with its time and what it holds: position, size, opacity, volume, and for a title the size and colour of its letters. Read it before you adjust an animation, so that a change lands on the right point and not beside it.',
  inputSchema: record({ clip_id: text() }, ['clip_id']),
  readOnly: true,
  run(args, context) {
    const { id, label, startMs, keyframes = [] } = requireClip(context, requireString(args, 'clip_id'))
    // Sorted for the answer, so the rows follow time however the clip stores them.
    const rows = inTimeOrder(keyframes).map(each => keyframeRow(each, startMs))
    const summary =
      rows.length > 0
        ? `${rows.length} keyframe(s) on ${quoted(label)}.`
        : `${quoted(label)} has no keyframes — it holds still.`
    return toolOk(summary, { clipId: id, keyframes: rows })
  },
}

/**
 * Takes the timeline time as the assistant gave it, not the clip time. It never returns, which
 * lets it stand to the right of `??`.
 */
const noKeyframeAt = (atMs: number, label: string | undefined) =>
  refuseTool(
    `No keyframe at ${timecode(atMs)} on ${quoted(label)}. Call \`list_keyframes\` for the times it actually has.`,
  )

export const removeKeyframe: ToolRecord = {
  name: 'remove_keyframe',
  title: 'Delete one point of an animation',
  description:
    'Drops one keyframe and leaves the others, so that the clip moves straight from one neighbour to the next. `clear_motion` removes the whole animation.',
  inputSchema: record({ clip_id: text(), at_ms: AT_MS }, ['clip_id', 'at_ms']),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, startMs, keyframes = [] } = requireClip(context, requireString(args, 'clip_id'))
    const atMs = requireNumber(args, 'at_ms')
    // Settled before the store is touched, so a clip without animation gets its own answer rather
    // than the one about a wrong time.
    if (keyframes.length === 0) refuseTool(`${quoted(label)} has no keyframes to remove.`)
    comp.removeKeyframe(id, atMs - startMs)
    // Whether something was removed is read from the count before and after. `keyframes` was taken
    // before the call, so this works only as long as the store replaces the array instead of
    // shortening it in place.
    const left = comp.clipById(id)?.keyframes?.length ?? 0
    if (left === keyframes.length) noKeyframeAt(atMs, label)
    showMoment(context, atMs)
    comp.selectClip(id)
    return toolOk(`Removed the keyframe at ${timecode(atMs)} — ${left} left.`, {
      clip: describeClip(comp, id),
    })
  },
}

export const moveKeyframe: ToolRecord = {
  name: 'move_keyframe',
  title: 'Retime one point of an animation',
  description:
    'Slides a keyframe earlier or later without changing what it holds, to land a movement on a beat or a word. It cannot pass its neighbours; the answer says where it ended up.',
  inputSchema: record(
    {
      clip_id: text(),
      at_ms: number('Where it is now, from `list_keyframes`.'),
      to_ms: number('Where it should be.'),
    },
    ['clip_id', 'at_ms', 'to_ms'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, startMs } = requireClip(context, requireString(args, 'clip_id'))
    const fromMs = requireNumber(args, 'at_ms')
    const toMs = requireNumber(args, 'to_ms')
    // The store answers with the clip time where the keyframe landed, or nothing when there was
    // none at `fromMs`. `??` matters: landing at 0, the clip's start, is a success.
    const landedMs = comp.moveKeyframe(id, fromMs - startMs, toMs - startMs) ?? noKeyframeAt(fromMs, label)
    const atMs = startMs + landedMs
    showMoment(context, atMs)
    comp.selectClip(id)
    // Compares the landing with the wish, allowing less than 1 ms for fractions. In a clip
    // starting at 4000, a move to 7000 asks the store for 3000; if that returns 2400, the keyframe
    // sits at 6400 and the answer says it was stopped.
    const summary =
      Math.abs(atMs - toMs) < 1
        ? `Moved the keyframe to ${timecode(atMs)}.`
        : `Moved the keyframe as far as ${timecode(atMs)} — a neighbouring keyframe stopped it going further.`
    return toolOk(summary, { atMs: Math.round(atMs), clip: describeClip(comp, id) })
  },
}
