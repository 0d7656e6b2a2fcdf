/*
 * Searches the music library and lays one of its tracks on an audio layer as a quiet bed.
 * `list_music` gives out the track ids that `add_music` takes; `findTrack` turns such an id back
 * into a track. The audio is fetched and the length worked out before the timeline is touched, and
 * the insertion, volume and selection then happen as one step. Problems that still leave a usable
 * clip, such as audio that can't be fetched, travel along as warnings, while an unknown id or a
 * start past the end is refused.
 */
import { clamp } from '../model/numbers'
import { timecode } from '../model/time'
import { ContentApi, type MusicTrack } from '../services/contentApi'
import { useEditorMedia } from '../services/editorMedia'
import { optionalNumber, optionalString, requireString } from './arguments'
import { reasonOr } from './cloudReasons'
import { describeClip } from './describe'
import {
  projectTotals,
  quoted,
  requireClip,
  requireProject,
  requireWorkspace,
  revealClip,
} from './openProject'
import { number, record, text } from './schema'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'
import { resolveSoundTrack } from './tracks'

/**
 * Upper bound for a single listing, used both for the caller's `limit` and for the lookup in
 * `findTrack`.
 */
const MOST_TRACKS = 200
const UNDER_SPEECH = 0.3

/**
 * Seconds to whole milliseconds: 12.5 becomes 12500. A track without a length gives 0, which
 * `add_music` takes to mean that the length is not known.
 */
const lengthOf = ({ durationSeconds = 0 }: MusicTrack) => Math.round(durationSeconds * 1000)

export const listMusic: ToolRecord = {
  name: 'list_music',
  title: 'What music the library has',
  description:
    'Music that is cleared for use, with moods, lengths and licences. `query` searches every source at once. A track that reports an `attribution` needs that credit wherever the video is published.',
  inputSchema: record({
    query: text('Free text: title, artist, instrument, feel.'),
    mood: text('Such as "uplifting", "calm" or "dramatic".'),
    provider: text('The key of one source. Default: all.'),
    limit: number('Default 50.'),
  }),
  readOnly: true,
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const [q, mood, provider] = ['query', 'mood', 'provider'].map(key => optionalString(args, key))
    // A limit of 0 becomes 1 and one of 500 becomes 200.
    const limit = clamp(optionalNumber(args, 'limit') ?? 50, 1, MOST_TRACKS)
    // Neither request needs the other's answer, so they run side by side.
    const [found, providers] = await Promise.all([
      ContentApi.listMusicTracks(orgId, { q, mood, provider, limit }),
      ContentApi.listMusicProviders(orgId),
    ])
    const tracks = found.data?.tracks ?? []
    if (tracks.length === 0) {
      // The refusal repeats the filters that were in force. With none given, the library itself
      // came back empty, and the service's own reason is the more useful answer.
      const filters = [
        q && quoted(q),
        mood && `mood ${quoted(mood)}`,
        provider && `source ${quoted(provider)}`,
      ]
      const given = filters.filter(Boolean).join(', ')
      refuseTool(
        given
          ? `No music matched ${given}. Call it with no filters to see what is there, or widen the words.`
          : reasonOr(found.error, 'This workspace has no music library.'),
      )
    }
    // The sources are extra information: a reply without data leaves this list empty, and the
    // tracks are still returned.
    const sources = providers.data ?? []
    // Gathered from the tracks of this answer, so under a filter or a small limit these are not
    // all the moods of the library.
    const moods = [...new Set(tracks.flatMap(track => track.moods ?? []))].sort()
    const credited = tracks.filter(({ attribution }) => attribution).length
    const more = found.data?.nextCursor ? ' (more available — narrow the search)' : ''
    // Parts that do not apply are `false` and are filtered out before joining. A lone source is
    // not worth naming.
    const summary = [
      `${tracks.length} track(s)${more}. Moods: ${moods.join(', ') || 'none tagged'}.`,
      sources.length > 1 && `Sources: ${sources.map(({ key }) => key).join(', ')}.`,
      credited > 0 && `${credited} of these require a credit — see \`attribution\`.`,
    ]
    return toolOk(summary.filter(Boolean).join(' '), {
      tracks: tracks.map(track => ({
        trackId: track.trackId,
        name: track.name,
        artist: track.artist,
        moods: track.moods,
        durationMs: lengthOf(track),
        duration: timecode(lengthOf(track)),
        provider: track.provider,
        license: track.license,
        attribution: track.attribution,
        bpm: track.bpm,
      })),
      moods,
      sources: sources.map(({ key, label, license, attributionRequired, trackCount }) => ({
        key,
        label,
        license: license ?? null,
        attributionRequired: attributionRequired === true,
        trackCount: trackCount ?? null,
      })),
    })
  },
}

async function findTrack(orgId: string, trackId: string): Promise<MusicTrack> {
  const { data } = await ContentApi.getMusicTrack(orgId, trackId)
  if (data) return data
  // When the direct lookup brings no data, the id is sought in a plain listing, which reaches no
  // further than MOST_TRACKS entries.
  const all = await ContentApi.listMusicTracks(orgId, { limit: MOST_TRACKS })
  return (
    all.data?.tracks.find(track => track.trackId === trackId) ??
    refuseTool(`No music track with id ${trackId}. Call \`list_music\` for the real ones.`)
  )
}

export const addMusic: ToolRecord = {
  name: 'add_music',
  title: 'Lay a music bed under the video',
  description:
    'Puts a track of the library on an audio layer, once the picture is cut. Set `duration_ms` so that it stops with the picture, keep `volume` around 0.2 to 0.35 under a voice, and call `set_clip_fade` afterwards so that the music does not stop dead.',
  inputSchema: record(
    {
      track_id: text('From `list_music`.'),
      at_ms: number('Default 0.'),
      duration_ms: number('Default: the whole track.'),
      source_start_ms: number('Start this far into the track.'),
      volume: number(`0 to 2. Default ${UNDER_SPEECH}, which sits under speech.`),
      track: text('The id of an audio track. Default: the obvious one.'),
    },
    ['track_id'],
  ),
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const trackId = requireString(args, 'track_id')
    const music = await findTrack(orgId, trackId)
    const { name, license = 'with attribution', attribution, streamUrl } = music
    // `||` rather than `??`, so that an empty `streamUrl` also falls back to the path built from
    // the id.
    const url = streamUrl || ContentApi.musicStreamPath(orgId, trackId)
    // A failed fetch does not stop the tool. The clip is laid with an empty source, so the edit
    // keeps its timing, and a warning says that it will not play.
    const srcUrl = await useEditorMedia()
      .streamToBlob(url)
      .catch(() => null)

    const lengthMs = lengthOf(music)
    const inMs = Math.max(0, optionalNumber(args, 'source_start_ms') ?? 0)
    const leftMs = lengthMs - inMs
    // The check is skipped for a length of 0, since that stands for an unknown length and would
    // otherwise refuse the track outright.
    if (lengthMs > 0 && leftMs <= 0) {
      refuseTool(
        `${quoted(name)} is only ${timecode(lengthMs)} long, so it cannot start at ${timecode(inMs)}.`,
      )
    }
    const askedMs = optionalNumber(args, 'duration_ms')
    const warnings = [
      !srcUrl && 'The track itself could not be fetched, so it will not play back here.',
      attribution &&
        `${quoted(name)} is licensed ${license} — this credit must appear wherever the video is published: ${attribution}`,
      askedMs !== undefined &&
        askedMs > leftMs &&
        `${quoted(name)} only has ${timecode(leftMs)} left after ${timecode(inMs)}, so the bed is that long. Add a second copy, or pick a longer track.`,
    ].filter(warning => typeof warning === 'string')

    const volume = clamp(optionalNumber(args, 'volume') ?? UNDER_SPEECH, 0, 2)
    const clip = comp.asOneStep(() => {
      const media = {
        orgFileId: `music:${trackId}`,
        srcUrl: srcUrl ?? '',
        mimeType: 'audio/mpeg',
        durationMs: lengthMs,
        label: name,
      }
      // For a track of 180000 ms started at 30000, 150000 are left: asking for 200000 gives
      // 150000, and asking for 60000 gives 60000.
      const durationMs = Math.min(askedMs ?? leftMs, leftMs)
      const atMs = optionalNumber(args, 'at_ms') ?? 0
      const layer = resolveSoundTrack(context, optionalString(args, 'track'), atMs, durationMs)
      // With an unknown length the computed duration would be 0 or less, so it is left out of the
      // insertion.
      const { id } = comp.addFileClip(layer.id, media, atMs, {
        inMs,
        ...(lengthMs > 0 && { durationMs }),
      })
      // The volume is not among the options given to the insertion, so it is set on the finished
      // clip, still within the same step.
      comp.updateClip(id, { volume })
      // Selects the clip without pausing or moving the playhead, as there is nothing new to see in
      // the picture.
      revealClip(context, comp.clipById(id), { seek: false })
      // Fetched again after the update, so that the reply is built on the clip as it now stands.
      return requireClip(context, id)
    })
    const place = `${timecode(clip.startMs)} for ${timecode(clip.durationMs)}`
    const summary = `Added ${quoted(name)} at ${place}, at ${Math.round(volume * 100)}% volume.`
    return toolOk([summary, ...warnings].join(' '), {
      clip: describeClip(comp, clip.id),
      ...(warnings.length > 0 && { warnings }),
      ...projectTotals(context),
    })
  },
}
