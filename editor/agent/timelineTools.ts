/*
 * Lets the assistant rearrange the timeline, steer the view and walk through the undo history. The
 * tools share one path: they find the open project, check ids and numbers, call the composition
 * store, and answer with a summary and facts read after the change. Checks come before the store
 * is touched, so bad input is refused while the project is still as it was. Where the store itself
 * reports that it could not do something, its empty result becomes a refusal. Selecting and
 * seeking change only what is shown.
 */
import { timecode } from '../model/time'
import { fieldsOf } from '../services/fieldsOf'
import {
  numbersIn,
  optionalNumber,
  optionalString,
  requireNumber,
  requireString,
  stringsIn,
} from './arguments'
import { describeClip, describeComposition } from './describe'
import { learnClipShape, projectTotals, quoted, requireClip, requireProject, revealClip } from './openProject'
import { listOf, number, oneOf, record, text } from './schema'
import { showMoment, withStage } from './stageTurns'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'
import { requireTrack } from './tracks'

export const duplicateClips: ToolRecord = {
  name: 'duplicate_clips',
  title: 'Copy clips further along the timeline',
  description:
    'Copies clips; the copies lie right after the clips they were made from. For a beat that repeats, a second title in the same style, a cutaway used twice.',
  inputSchema: record({ clip_ids: listOf(text()) }, ['clip_ids']),
  run(args, context) {
    const comp = requireProject(context)
    const ids = stringsIn(args, 'clip_ids')
    if (ids.length === 0) refuseTool('Give at least one clip id.')
    // Every id is checked before the selection changes: with one unknown id among three, nothing
    // is selected or copied.
    for (const id of ids) requireClip(context, id)
    // `duplicateSelection` takes no ids and works on the selection, so the selection has to be set
    // first. This replaces what the user had selected.
    comp.setSelection(ids)
    const newClipIds = comp.duplicateSelection()
    return toolOk(`Duplicated ${newClipIds.length} clip(s).`, { newClipIds, ...projectTotals(context) })
  },
}

export const detachAudio: ToolRecord = {
  name: 'detach_audio',
  title: 'Take a video’s sound onto its own layer',
  description:
    'Makes the sound of a video clip a clip of its own, on an audio layer at the same place, so that picture and sound can be moved, trimmed and deleted apart: sound that goes on after its picture, pictures that change under one voice. One call separates them for good; only undo joins them again.',
  inputSchema: record({ clip_id: text() }, ['clip_id']),
  run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const { id, label } = clip
    // There are two ways a clip can have sound. Here the clip carries it itself, and detaching
    // makes a new audio clip, which is described in the answer next to the picture.
    if (comp.ownsItsSound(clip)) {
      const sound = comp.detachAudio(id) ?? refuseTool(`${quoted(label)} has no sound to detach.`)
      return toolOk(`${quoted(label)}’s sound is now its own clip on the audio layer.`, {
        clip: describeClip(comp, id),
        audioClip: describeClip(comp, sound.id),
      })
    }
    // Otherwise the sound can only be a separate clip tied to this one by a link group. Cutting
    // the link creates nothing, so the answer describes one clip.
    if (!clip.linkGroupId) refuseTool(`${quoted(label)} is not linked to anything.`)
    comp.detachLink(id)
    return toolOk(`${quoted(label)} and its sound now move independently.`, { clip: describeClip(comp, id) })
  },
}

export const removeRanges: ToolRecord = {
  name: 'remove_ranges',
  title: 'Cut stretches out and close the gaps',
  description:
    'Deletes stretches of time and moves everything after them earlier, so that the whole film gets shorter while titles, music and voice stay in sync. It cuts time, where `remove_clip` cuts a thing.',
  inputSchema: record(
    { ranges: listOf(record({ start_ms: number(), end_ms: number() }, ['start_ms', 'end_ms'])) },
    ['ranges'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    if (!Array.isArray(args.ranges)) return refuseTool('`ranges` must be an array.')
    if (args.ranges.length === 0) refuseTool('`ranges` is empty.')
    // All ranges are read and checked before the first cut, so a bad third range does not leave
    // two cuts behind. Messages count from 1, as a person would.
    const ranges = args.ranges.map((item, index) => {
      // Turns `{ start_ms: 2000, end_ms: 5000 }` into `{ startMs: 2000, endMs: 5000 }`. A key
      // without a usable number stays undefined and is refused next.
      const { startMs, endMs } = numbersIn(fieldsOf(item), { start_ms: 'startMs', end_ms: 'endMs' })
      if (startMs === undefined || endMs === undefined)
        return refuseTool(`Range ${index + 1} needs \`start_ms\` and \`end_ms\`.`)
      // A range of no length, such as 2000 to 2000, is refused as well.
      if (endMs <= startMs) refuseTool(`Range ${index + 1} ends before it starts.`)
      return { startMs, endMs }
    })
    // The loss is measured on the project and not added up from the ranges. For 0–2000 and
    // 1000–3000 the sum would be 4000, counting the second between 1000 and 2000 twice.
    const beforeMs = comp.durationMs
    comp.removeRanges(ranges)
    const shorter = timecode(beforeMs - comp.durationMs)
    return toolOk(
      `Removed ${ranges.length} stretch(es) — the video is ${shorter} shorter, now ${timecode(comp.durationMs)}.`,
      projectTotals(context),
    )
  },
}

export const reorderTrack: ToolRecord = {
  name: 'reorder_track',
  title: 'Move a layer up or down the stack',
  description:
    'Changes which layer lies in front of which: an overlay that is hidden behind another, titles above everything. Layers change places with their own kind.',
  inputSchema: record({ track_id: text(), relative_to_track_id: text(), place: oneOf(['before', 'after']) }, [
    'track_id',
    'relative_to_track_id',
    'place',
  ]),
  run(args, context) {
    const comp = requireProject(context)
    const track = requireTrack(comp, requireString(args, 'track_id'))
    const other = requireTrack(comp, requireString(args, 'relative_to_track_id'))
    // `place` must be given, but any word other than "before" is taken as "after".
    const place = requireString(args, 'place') === 'before' ? 'before' : 'after'
    comp.reorderTrackRelative(track.id, other.id, place)
    // The tracks are returned without their clips, which is enough to show the new stacking order.
    return toolOk('Reordered the layers.', { tracks: describeComposition(comp, { clips: false }).tracks })
  },
}

export const selectClips: ToolRecord = {
  name: 'select_clips',
  title: 'Select clips in the editor',
  description:
    'Highlights clips, so that the person watching sees which ones you mean and the inspector shows them. Call it when you speak of clips. It only changes the view.',
  inputSchema: record({ clip_ids: listOf(text()) }, ['clip_ids']),
  run(args, context) {
    const comp = requireProject(context)
    const selection = stringsIn(args, 'clip_ids')
    // An empty list is accepted here, unlike in `duplicate_clips`.
    comp.setSelection(selection)
    const first = comp.clipById(selection[0] ?? '')
    // Only the first id decides which moment is shown. If it names no clip, the preview is not
    // moved.
    if (first) showMoment(context, first.startMs)
    return toolOk(`Selected ${selection.length} clip(s).`, { selection })
  },
}

export const seek: ToolRecord = {
  name: 'seek',
  title: 'Move the playhead',
  description:
    'Parks the preview at a moment: before `capture_frame`, to choose the frame, or to show the user where a change landed.',
  inputSchema: record({ at_ms: number() }, ['at_ms']),
  async run(args, context) {
    // Called only for its refusal when no project is open; the store itself is not needed.
    requireProject(context)
    const playback =
      context.playback ?? refuseTool('The editor surface is not mounted, so there is no playhead.')
    // Read before the stage is touched, so that a missing number refuses while playback still
    // runs.
    const atMs = requireNumber(args, 'at_ms')
    await withStage(async () => {
      // Paused first, because a running clock would move on from the moment that was sought.
      playback.pause()
      playback.seek(atMs)
    })
    // Read back from the clock instead of repeating `at_ms`, so the answer tells where the
    // playhead really stands.
    const playheadMs = Math.round(playback.playheadMs.value)
    return toolOk(`Playhead at ${timecode(playheadMs)}.`, { playheadMs })
  },
}

/** Goes through the history one step at a time, as the keys do. Answers how far it got. */
function travel(context: ToolContext, args: ToolArguments, direction: 'undo' | 'redo'): number {
  const comp = requireProject(context)
  // At least one whole step is wanted: 0 and -3 become 1, and 2.4 becomes 2.
  const wanted = Math.max(1, Math.round(optionalNumber(args, 'steps') ?? 1))
  let taken = 0
  // Asked again before each step, since the history may be shorter than the request: 5 steps with
  // 2 left in the history take 2, and the answer says 2.
  while (taken < wanted && (direction === 'undo' ? comp.canUndo : comp.canRedo)) {
    comp[direction]()
    taken++
  }
  // Zero steps taken is falsy and so ends in the refusal.
  return taken || refuseTool(`There is nothing to ${direction}.`)
}

export const undo: ToolRecord = {
  name: 'undo',
  title: 'Undo the last change',
  description:
    "Takes back the last edit, whoever made it: this is the history of the user's own undo key. Every call of yours is one step.",
  inputSchema: record({ steps: number('Default 1.') }),
  // The arguments are evaluated from left to right, so the travelling is done before the totals
  // are read. Taking the totals first would describe the project before the undo.
  run: (args, context) => toolOk(`Undid ${travel(context, args, 'undo')} change(s).`, projectTotals(context)),
}

export const redo: ToolRecord = {
  name: 'redo',
  title: 'Redo an undone change',
  description: 'Brings back what `undo` took away.',
  inputSchema: record({ steps: number() }),
  run: (args, context) => toolOk(`Redid ${travel(context, args, 'redo')} change(s).`, projectTotals(context)),
}

export const moveClipToLayer: ToolRecord = {
  name: 'move_clip_to_layer',
  title: 'Lift a clip onto its own layer',
  description:
    'Puts a clip on a new layer above or below, where it can overlap what lies underneath: picture-in-picture, a small logo in a corner, an overlay. Clips on one track never overlap, so whatever should lie on top of something else needs this first.',
  inputSchema: record(
    {
      clip_id: text(),
      place: oneOf(['above', 'below'], 'Default above.'),
      at_ms: number('Default: where it is now.'),
    },
    ['clip_id'],
  ),
  prepare: learnClipShape,
  run(args, context) {
    const comp = requireProject(context)
    // Label and start are taken before the move; the start then serves as the default time on the
    // new layer.
    const { id, label, startMs } = requireClip(context, requireString(args, 'clip_id'))
    // Anything but "below", a missing value included, means above.
    const place = optionalString(args, 'place') === 'below' ? 'below' : 'above'
    // `??` lets an `at_ms` of 0 through, so a clip can be moved to the very beginning.
    const track =
      comp.moveClipToNewLayer(id, place, optionalNumber(args, 'at_ms') ?? startMs) ??
      refuseTool('There is no room for another video layer in this project.')
    // Fetched again, because `at_ms` may have given the clip another start than the one read
    // above.
    revealClip(context, comp.clipById(id))
    return toolOk(`${quoted(label)} is now on its own layer ${place} the main cut.`, {
      trackId: track.id,
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

export const duplicateTrack: ToolRecord = {
  name: 'duplicate_track',
  title: 'Copy a whole track',
  description:
    'Copies a track with everything on it to a new layer, for treatments that lie on each other: a blurred copy behind a sharp one, a doubled soundtrack.',
  inputSchema: record({ track_id: text('From `describe_project`.') }, ['track_id']),
  run(args, context) {
    const comp = requireProject(context)
    // The refusal throws, so `id` always belongs to a copy that exists. Any empty result from the
    // store gets this same message.
    const { id } =
      comp.duplicateTrack(requireString(args, 'track_id')) ??
      refuseTool('That track could not be duplicated — there may be no room for another layer.')
    return toolOk('Duplicated the track onto a new layer.', { trackId: id, ...projectTotals(context) })
  },
}

export const removeTrack: ToolRecord = {
  name: 'remove_track',
  title: 'Delete a track and everything on it',
  description:
    'Removes a whole layer with its clips, to tidy up empty layers or to drop an overlay at once. The main video track cannot be removed.',
  inputSchema: record({ track_id: text('From `describe_project`.') }, ['track_id']),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, isMain } = requireTrack(comp, requireString(args, 'track_id'))
    // Checked before anything is removed; the refusal names what the caller can do instead.
    if (isMain) {
      refuseTool('The main video track cannot be removed. Remove its clips instead, or start a new project.')
    }
    // Counted before the removal, because the clips go together with their track.
    const count = comp.clipsOf(id).length
    comp.removeTrack(id)
    const what = count > 0 ? ` and the ${count} clip(s) on it` : ' (it was empty)'
    return toolOk(`Removed ${quoted(label)}${what}.`, projectTotals(context))
  },
}
