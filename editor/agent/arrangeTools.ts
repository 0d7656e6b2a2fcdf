/*
 * Lets an agent rearrange what is on the timeline: move, trim, split and remove clips, close gaps,
 * and add or change tracks. Most tools follow one path: find the project and the clip or track,
 * hand the change to the composition store, then read the result back and report it with the
 * project totals. Reading back matters because the store may settle on another place or length
 * than was asked for. Splitting and removing also reach linked clips, so counts and messages allow
 * for more than one clip changing at once.
 */
import { MIN_CLIP_MS } from '../model/limits'
import { clipEndMs } from '../model/media'
import type { CompositionStore } from '../model/store'
import { middleOf } from '../model/store/placing'
import { timecode } from '../model/time'
import type { TrackKind } from '../model/types'
import { optionalBoolean, optionalNumber, optionalString, requireNumber, requireString } from './arguments'
import { describeClip } from './describe'
import { learnClipShape, projectTotals, quoted, requireClip, requireProject, revealClip } from './openProject'
import { flag, number, oneOf, record, text } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolContext, type ToolRecord } from './toolRecord'
import { requireTrack } from './tracks'

export const moveClip: ToolRecord = {
  name: 'move_clip',
  title: 'Move a clip along the timeline',
  description:
    'Moves a clip in time and, if wanted, to another track of the same kind: to reorder a sequence, or to put an overlay at another moment. On the main track, where clips follow each other without gaps, it goes between the others and they make room. Its neighbours are respected: the clip lands at the nearest place where it overlaps nothing, so read the returned start.',
  inputSchema: record({ clip_id: text(), to_ms: number(), to_track_id: text() }, ['clip_id', 'to_ms']),
  // A move within the clip's own track skips this preparation; it is asked for when a target track
  // is named.
  prepare: (args, context) => (args.to_track_id ? learnClipShape(args, context) : undefined),
  run(args, context) {
    const comp = requireProject(context)
    const { id, trackId } = requireClip(context, requireString(args, 'clip_id'))
    const toMs = requireNumber(args, 'to_ms')
    const toTrackId = optionalString(args, 'to_track_id') ?? trackId
    // Without a main track this is false, because `toTrackId` is always a string and cannot equal
    // undefined.
    const isMagnetic = comp.snapModeOn() && toTrackId === comp.mainTrack?.id
    // Three ways to move: a clip from a video track that is bound for the magnetic main track is
    // inserted between the others, any other change of track places it there at the time, and the
    // rest shift along their own track. The first test also covers reordering within the main
    // track.
    if (isMagnetic && comp.trackKindOf(trackId) === 'video') insertClip(comp, id, toTrackId, toMs)
    else if (toTrackId !== trackId) comp.moveClipToTrack(id, toTrackId, toMs)
    else comp.moveClip(id, toMs)
    // The move may have ended elsewhere than at `to_ms`, so the start in the answer comes from the
    // clip as it is now.
    const clip = requireClip(context, id)
    revealClip(context, clip)
    return toolOk(`${quoted(clip.label)} now starts at ${timecode(clip.startMs)}.`, {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

/** Puts a clip between those of the magnetic layer, so that it starts as near to a time as their order allows. */
function insertClip(comp: CompositionStore, clipId: string, magnetTrackId: string, toMs: number): void {
  const clip = comp.clipById(clipId)
  if (!clip) return
  // The moved clip is left out, or its own length would shift the places of those behind it when
  // it is reordered within the same track.
  const others = comp.clipsOf(magnetTrackId).filter(({ id }) => id !== clipId)
  let startMs = 0 // once the clip is out of the way
  // Adds up lengths as if the others were packed from 0, and stops at the first whose middle lies
  // at or after the wanted time; the clip goes before that one. With lengths 4000, 2000 and 6000
  // and a wanted time of 4000, the middles are 2000, 5000 and 9000, so it goes before the second
  // and starts at 4000.
  const next = others.find(({ durationMs }) => {
    startMs += durationMs
    return startMs - durationMs / 2 >= toMs
  })
  const last = others.at(-1)
  // A drag counts those clips as earlier whose middle it has passed.
  const middleMs = next ? middleOf(next) - 1 : last ? clipEndMs(last) : 0
  // From here on the real positions count, not the packed ones above. The distance carries the
  // middle of the clip to 1 ms short of the middle of `next`, so that it has not passed it, or to
  // the end of the last clip, which is past that one's middle.
  const deltaMs = middleMs - middleOf(clip)
  const options = { targetTrackId: magnetTrackId, magnetTrackId, pushNeighbors: true }
  // Planned and committed like a drag, with the linked clips taken along, so both ways of moving
  // obey the same rules of order.
  comp.commitDragPlan(comp.planDragMove(comp.linkedSetOf(clipId), clipId, deltaMs, options))
}

export const trimClip: ToolRecord = {
  name: 'trim_clip',
  title: 'Shorten or lengthen a clip',
  description:
    'Trims either end of a clip, when a shot runs long, starts late or has to fit a slot. `delta_ms` moves the chosen edge, later when positive and earlier when negative: the start edge trims or restores the head, the end edge lengthens or shortens the tail. Or `duration_ms` sets the length outright. The footage and the neighbours set the limits, so read the returned length.',
  inputSchema: record(
    {
      clip_id: text(),
      edge: oneOf(['start', 'end']),
      delta_ms: number(),
      duration_ms: number('In place of a delta: the length that the clip should end up with.'),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, durationMs } = requireClip(context, requireString(args, 'clip_id'))
    const wantedMs = optionalNumber(args, 'duration_ms')
    // A length is turned into a shift of the end edge: 3200 wanted of a clip of 5000 gives -1800.
    // It is raised to `MIN_CLIP_MS` first, so a 0 or a negative length asks for the shortest clip.
    // When `duration_ms` is given, `edge` and `delta_ms` are not read.
    if (wantedMs !== undefined) comp.trimLinked(id, 'end', Math.max(MIN_CLIP_MS, wantedMs) - durationMs)
    else comp.trimLinked(id, args.edge === 'start' ? 'start' : 'end', requireNumber(args, 'delta_ms'))
    const clip = requireClip(context, id)
    revealClip(context, clip)
    const place = `${timecode(clip.durationMs)} long, at ${timecode(clip.startMs)}`
    return toolOk(`${quoted(clip.label)} is now ${place}.`, {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

export const splitClip: ToolRecord = {
  name: 'split_clip',
  title: 'Cut a clip in two',
  description:
    'Cuts at a time on the timeline into two parts that can be edited apart. To drop a section from the middle: split twice, remove the piece between with `remove_clip`, then call `close_gaps`.',
  inputSchema: record({ at_ms: number(), clip_id: text('Omit to split every clip crossing that moment.') }, [
    'at_ms',
  ]),
  run(args, context) {
    const atMs = requireNumber(args, 'at_ms')
    const clipId = optionalString(args, 'clip_id')
    // An empty `clip_id` counts as omitted and so splits every clip at that moment.
    return clipId ? splitOne(context, clipId, atMs) : splitAll(context, atMs)
  },
}

function splitOne(context: ToolContext, clipId: string, atMs: number) {
  const comp = requireProject(context)
  const clip = requireClip(context, clipId)
  const range = `${timecode(clip.startMs)}–${timecode(clipEndMs(clip))}`
  // The store gives the same empty answer for a time outside the clip and for a piece that would
  // be too short, so the message names both and adds the range to tell them apart.
  const right =
    comp.splitAtPlayhead(atMs, clipId) ??
    refuseTool(
      `${timecode(atMs)} is not inside ${quoted(clip.label)} (${range}), or the cut would leave a piece too short to keep.`,
    )
  // The right-hand piece is revealed without seeking, and the moment of the cut is then shown
  // instead.
  revealClip(context, right, { seek: false })
  showMoment(context, atMs)
  return toolOk(`Split ${quoted(right.label)} at ${timecode(atMs)}; the right-hand piece is ${right.id}.`, {
    rightClipId: right.id,
    clip: describeClip(comp, right.id),
    ...projectTotals(context),
  })
}

function splitAll(context: ToolContext, atMs: number) {
  const comp = requireProject(context)
  // Both ends are strict: a clip that starts or ends exactly at the cut is not crossed by it. The
  // list is made before any cut, so the new right-hand pieces are not in it.
  const spanning = comp.composition.clips.filter(clip => clip.startMs < atMs && clipEndMs(clip) > atMs)
  if (spanning.length === 0) refuseTool(`Nothing to split at ${timecode(atMs)} — no clip spans that moment.`)
  // What is linked to a clip is split with it, and then left alone.
  const rights = spanning.flatMap(({ id }) => comp.splitAtPlayhead(atMs, id) ?? [])
  const [first] = rights
  if (!first) {
    return refuseTool(
      `Nothing was split at ${timecode(atMs)} — the cut would leave a piece shorter than ${MIN_CLIP_MS}ms.`,
    )
  }
  revealClip(context, first, { seek: false })
  showMoment(context, atMs)
  // Counts the clips that still reach past the cut, not those without an entry in `rights`, as a
  // linked clip cut along with its partner has none. A clip that was cut now ends at the cut; the
  // 1 ms leaves room for rounding.
  const left = spanning.filter(({ id }) => {
    const clip = comp.clipById(id)
    return clip && clipEndMs(clip) > atMs + 1
  }).length
  const rest =
    left > 0 ? ` ${left} clip(s) were left alone — cutting there would have left a piece too short.` : ''
  const piece = `the right-hand piece of ${quoted(first.label)} is ${first.id}`
  return toolOk(`Split ${rights.length} clip(s) at ${timecode(atMs)}; ${piece}.${rest}`, {
    rightClipId: first.id,
    rightClipIds: rights.map(({ id }) => id),
    clip: describeClip(comp, first.id),
    ...projectTotals(context),
  })
}

export const removeClip: ToolRecord = {
  name: 'remove_clip',
  title: 'Delete a clip',
  description:
    'Takes a clip off the timeline, together with the sound that was split out of it. It leaves a gap: call `close_gaps` afterwards when the rest should slide up.',
  inputSchema: record({ clip_id: text() }, ['clip_id']),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    // The linked set is gathered before the first removal, while the clip and its links are still
    // there to be found.
    const ids = comp.linkedSetOf(id)
    // The method is handed over without its object, so `removeClip` must work without `this`. It
    // also receives the index and the array as further arguments.
    ids.forEach(comp.removeClip)
    const withSound = ids.length > 1 ? ' and its audio' : ''
    return toolOk(`Removed ${quoted(label)}${withSound}.`, projectTotals(context))
  },
}

export const closeGaps: ToolRecord = {
  name: 'close_gaps',
  title: 'Pull the main track together',
  description:
    'Slides the clips of the main video track to the left, in their order, until there is no black between them. Call it after removing clips from the middle of a sequence.',
  inputSchema: record({}),
  run(_args, context) {
    const comp = requireProject(context)
    const { id } = comp.mainTrack ?? refuseTool('This project has no main video track.')
    // Copies the starts as plain numbers, so the comparison holds even if packing changes the
    // clips in place.
    const before = comp.clipsOf(id).map(clip => ({ id: clip.id, startMs: Math.round(clip.startMs) }))
    comp.packMainTrack()
    // Compared in whole milliseconds, so a shift that vanishes in rounding does not count as a
    // move. A clip that can no longer be found counts as not moved.
    const moved = before.filter(
      clip => Math.round(comp.clipById(clip.id)?.startMs ?? clip.startMs) !== clip.startMs,
    ).length
    const summary =
      moved > 0 ? `Closed the gaps — ${moved} clip(s) moved.` : 'The main track already had no gaps.'
    return toolOk(summary, projectTotals(context))
  },
}

const TRACK_KINDS: readonly TrackKind[] = ['video', 'audio', 'text']

export const addTrack: ToolRecord = {
  name: 'add_track',
  title: 'Add a layer',
  description:
    'Makes another video, audio or text layer. Call it before adding an overlay, music under speech or a second row of titles, when no layer is free.',
  inputSchema: record({ kind: oneOf(TRACK_KINDS), label: text() }, ['kind']),
  run(args, context) {
    const comp = requireProject(context)
    const asked = requireString(args, 'kind')
    // Checks the value at run time and narrows it to `TrackKind` in one step. Case matters:
    // "Video" is refused.
    const kind =
      TRACK_KINDS.find(known => known === asked) ?? refuseTool('`kind` must be video, audio or text.')
    const track = comp.addTrack(kind) ?? refuseTool(`No room for another ${kind} track.`)
    const label = optionalString(args, 'label')
    if (label) track.label = label
    return toolOk(`Added the ${kind} track ${quoted(track.label)}.`, {
      track: { id: track.id, kind, label: track.label },
    })
  },
}

export const setTrack: ToolRecord = {
  name: 'set_track',
  title: 'Rename, mute or delete a layer',
  description:
    'Turns a whole layer off without deleting it (pictures are hidden, sound is silent), renames it, or removes it with everything on it. Switch a layer off first to see the cut without it, before you remove it for good.',
  inputSchema: record(
    {
      track_id: text(),
      disabled: flag(),
      label: text(),
      remove: flag('Delete the track and its clips.'),
    },
    ['track_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, disabled = false } = requireTrack(comp, requireString(args, 'track_id'))
    // Removal comes first and ends the call, so `disabled` and `label` are ignored alongside it. A
    // false answer from the store means that the track is the main one.
    if (optionalBoolean(args, 'remove')) {
      if (!comp.removeTrack(id)) refuseTool('The main video track cannot be removed.')
      return toolOk(`Removed the track ${quoted(label)}.`, projectTotals(context))
    }
    // The store offers a toggle, not a setter, so it is called just when the wanted state differs
    // from the present one. Asking for `disabled` true on a track that is off already does
    // nothing, and leaving it out compares the present state with itself.
    if ((optionalBoolean(args, 'disabled') ?? disabled) !== disabled) comp.toggleTrackDisabled(id)
    comp.renameTrack(id, optionalString(args, 'label') ?? '')
    // Read again so that the answer shows the name and state after both changes; `id`, `label` and
    // `disabled` above were taken before them.
    const track = requireTrack(comp, id)
    return toolOk(`${quoted(track.label)} is ${track.disabled ? 'off' : 'on'}.`, {
      track: { id, kind: track.kind, label: track.label, disabled: track.disabled === true },
    })
  },
}
