/*
 * Lists the workspace's usable files and puts files on the timeline, either from the workspace or
 * straight from the device's disk. The two adding tools differ in how they find the source and
 * work out the length; both then hand a media item to `addPart`, which picks the track, inserts
 * the clip and reveals it. Checks come before the insertion, so a refused source leaves the
 * timeline as it was. The replies describe the clip as read back from the store, not as it was
 * asked for.
 */
import { MIN_CLIP_MS } from '../model/limits'
import { isAudioMime, isImageMime } from '../model/media'
import { timecode } from '../model/time'
import { currentEditorShell } from '../services/editorShell'
import { FilesApi } from '../services/filesApi'
import type { EditorClip, MediaItem } from '../model/types'
import { mediaOfDeviceFile } from '../workspace/importing/foundMedia'
import { lengthOnTimeline } from '../workspace/importing/placing'
import { optionalNumber, optionalString, requireString } from './arguments'
import { describeClip } from './describe'
import { projectTotals, quoted, requireProject, requireWorkspace, revealClip } from './openProject'
import { number, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'
import { resolveSoundTrack, resolveToolTrack } from './tracks'
import { clipFromWorkspaceFile } from './workspaceMedia'

const KINDS = ['video', 'image', 'audio'] as const

export const listMedia: ToolRecord = {
  name: 'list_media',
  title: 'What footage is available',
  description:
    "The workspace's video, image and audio files that can go on the timeline, newest first, with the id that `add_media_to_timeline` takes. `search` filters by file name; upper and lower case are the same.",
  inputSchema: record({
    kind: oneOf([...KINDS, 'any']),
    search: text(),
    limit: number('Default 50.'),
  }),
  readOnly: true,
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const { data } = await FilesApi.list(orgId, { scope: 'org', recursive: true })
    // "any", a missing kind and an unknown one all give undefined here, which lets all three kinds
    // through below.
    const kind = KINDS.find(known => known === args.kind)
    // Without a search this is the empty string, which is contained in each name and so filters
    // nothing out.
    const wanted = optionalString(args, 'search')?.toLowerCase() ?? ''
    // Filtering and sorting come before the cut, so `limit` counts usable files and keeps the
    // newest. A file without `updatedAt` compares as an empty string and sinks to the end. A
    // negative limit is raised to 0, because `slice` would otherwise count from the end of the
    // list.
    const media = (data?.files ?? [])
      .filter(({ mimeType }) => {
        const family = mimeType?.toLowerCase().split('/')[0]
        return kind ? family === kind : KINDS.some(known => known === family)
      })
      .filter(({ displayName }) => displayName.toLowerCase().includes(wanted))
      .toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''))
      .slice(0, Math.max(0, optionalNumber(args, 'limit') ?? 50))
      .map(({ id, displayName, mimeType, fileSize }) => ({
        orgFileId: id,
        name: displayName,
        mimeType,
        sizeBytes: fileSize,
      }))
    const summary = media.length
      ? `${media.length} usable file(s).`
      : 'No video, image or audio files in this workspace.'
    return toolOk(summary, { media })
  },
}

/**
 * Lays part of a file on the timeline, as one insertion of that very length: what follows makes way for no more
 * than is shown.
 */
function addPart(
  context: ToolContext,
  args: ToolArguments,
  media: MediaItem,
  part: { inMs?: number; durationMs?: number },
): { clip: EditorClip; trackLabel: string } {
  const comp = requireProject(context)
  // Choosing the track, inserting and revealing run inside one `asOneStep`, so keep further
  // changes to the project in this callback too.
  return comp.asOneStep(() => {
    const isStill = isImageMime(media.mimeType)
    const atMs = optionalNumber(args, 'at_ms')
    const { inMs = 0, durationMs } = part
    // The search for a sound track needs to know how long the clip will be, so the length is
    // worked out before there is a clip. Everything that is not audio goes by the video rule.
    const track = isAudioMime(media.mimeType.toLowerCase())
      ? resolveSoundTrack(
          context,
          optionalString(args, 'track_id'),
          atMs,
          durationMs ?? lengthOnTimeline(media),
        )
      : resolveToolTrack(context, args, 'video')
    // A still has no running time of its own, so an in-point would mean nothing and is forced to
    // 0.
    const { id } = comp.addFileClip(track.id, media, atMs, { inMs: isStill ? 0 : inMs, durationMs })
    // The insertion hands back an id. The clip is fetched by it, so that callers report the start
    // and length that the store settled on.
    const clip = comp.clipById(id) ?? refuseTool('The clip could not be placed.')
    context.addMedia(media)
    revealClip(context, clip)
    return { clip, trackLabel: track.label }
  })
}

export const addDeviceMedia: ToolRecord = {
  name: 'add_device_media',
  title: 'Put a file from this machine on the timeline',
  description:
    'Adds a video, image or sound file by its absolute path on this machine: no upload and no dialog, for files that are on the disk already. Desktop only. Pictures and video go on the main video track and sound on the audio track, unless a track is named. Without `at_ms` the clip is appended.',
  inputSchema: record(
    {
      path: text('Absolute path.'),
      at_ms: number(),
      track_id: text(),
      duration_ms: number('Default: the length of the file, or 4000 for a still.'),
      label: text(),
    },
    ['path'],
  ),
  async run(args, context) {
    // Called for its refusal alone: without an open project there is no point in asking the shell
    // for a file. `addPart` fetches the project again.
    requireProject(context)
    // Where there is no shell, the empty object leaves both names undefined, and the same check
    // refuses.
    const { grantLocalPaths, capabilities } = currentEditorShell() ?? {}
    if (!grantLocalPaths || !capabilities?.pickLocalMedia) {
      return refuseTool(
        'This build cannot serve files from the device. Upload it to the workspace and use `add_media_to_timeline`.',
      )
    }
    const path = requireString(args, 'path')
    // The shell takes and returns a list. One path goes in, so an empty answer means that this
    // path was not granted.
    const [file] = await grantLocalPaths([path])
    if (!file) {
      return refuseTool(
        `The shell would not serve ${quoted(path)} — not a media file, or somewhere it does not read from.`,
      )
    }
    // Any failure while reading the file becomes a refusal that names the path, in place of a raw
    // error.
    const found = await mediaOfDeviceFile(file).catch(() =>
      refuseTool(`${quoted(path)} can’t be read. It is damaged, or no video, sound or picture.`),
    )
    const label = optionalString(args, 'label') ?? file.name
    const media = { ...found, label }
    // No `inMs` is passed, so a device file starts at its beginning. An absent `duration_ms` stays
    // undefined, and `addPart` then measures the media itself.
    const { clip, trackLabel } = addPart(context, args, media, {
      durationMs: optionalNumber(args, 'duration_ms'),
    })
    const place = `${timecode(clip.startMs)} for ${timecode(clip.durationMs)}`
    return toolOk(`Added ${quoted(label)} from this machine to ${trackLabel} at ${place}.`, {
      clip: describeClip(requireProject(context), clip.id),
      ...projectTotals(context),
    })
  },
}

export const addMediaToTimeline: ToolRecord = {
  name: 'add_media_to_timeline',
  title: 'Put footage on the timeline',
  description:
    'Adds a workspace file as a clip. Video and images go on the main video track and audio on the audio track, unless a track is named. Leave `at_ms` out to append after what is on that track: that is how a sequence is built in order. To use only part of a long take, pass `source_start_ms` and `duration_ms`: one call, instead of laying the whole take down and trimming both its ends.',
  inputSchema: record(
    {
      org_file_id: text('From `list_media`.'),
      at_ms: number('Start on the timeline. Default: after the last clip of the track.'),
      track_id: text('From `describe_project`. Default: the obvious one.'),
      source_start_ms: number('How far into the source the clip begins. Default 0.'),
      duration_ms: number('How long the clip runs. Default: the rest of the source, or 4000 for a still.'),
      label: text('Default: the name of the file.'),
    },
    ['org_file_id'],
  ),
  async run(args, context) {
    requireProject(context)
    const orgId = requireWorkspace(context)
    const fileId = requireString(args, 'org_file_id')
    const source = await clipFromWorkspaceFile(orgId, fileId)
    const { file, mimeType, warnings } = source
    const isStill = isImageMime(mimeType)
    const name = quoted(file.displayName)

    const inMs = Math.max(0, optionalNumber(args, 'source_start_ms') ?? 0)
    // A still can be held for any time, hence Infinity: the refusal below can't strike it and the
    // cap on the length has no effect. For footage this is what remains after the in-point.
    const leftMs = isStill ? Infinity : source.durationMs - inMs
    if (leftMs <= 0) {
      refuseTool(
        `\`source_start_ms\` (${timecode(inMs)}) is at or past the end of ${name} (${timecode(source.durationMs)}).`,
      )
    }
    const askedMs = optionalNumber(args, 'duration_ms')
    if (askedMs !== undefined && askedMs > leftMs) {
      // Too long a request is shortened, not refused. The note joins the warnings that came with
      // the source, and all of them go into both the sentence and the data of the reply.
      warnings.push(
        `Only ${timecode(leftMs)} of ${name} remains after ${timecode(inMs)}, so the clip is that long rather than the ${timecode(askedMs)} asked for.`,
      )
    }
    // With a source of 10000 ms and a start at 7000, 3000 are left: asking for 5000 gives 3000,
    // asking for 2000 gives 2000, and asking for nothing gives 3000. A still with no length asked
    // for takes the one that the source reports.
    const durationMs = Math.min(askedMs ?? (isStill ? source.durationMs : leftMs), leftMs)
    // `durationMs` here is the length of the whole source, not of the part shown; the part goes to
    // `addPart` separately. A still carries no length at all.
    const media = {
      orgFileId: fileId,
      srcUrl: source.srcUrl ?? '',
      mimeType,
      ...(!isStill && { durationMs: source.durationMs }),
      label: optionalString(args, 'label') ?? (file.displayName || 'Clip'),
    }
    // The length is rounded to whole milliseconds and raised to MIN_CLIP_MS at the last, so a
    // request for 0 or less still makes a clip.
    const { clip, trackLabel } = addPart(context, args, media, {
      inMs,
      durationMs: Math.max(MIN_CLIP_MS, Math.round(durationMs)),
    })
    const from = inMs > 0 ? ` (from ${timecode(inMs)} into the source)` : ''
    const place = `${timecode(clip.startMs)} for ${timecode(clip.durationMs)}`
    const summary = `Added ${quoted(clip.label)} to ${trackLabel} at ${place}${from}.`
    return toolOk([summary, ...warnings].join(' '), {
      clip: describeClip(requireProject(context), clip.id),
      ...(warnings.length > 0 && { warnings }),
      ...projectTotals(context),
    })
  },
}
