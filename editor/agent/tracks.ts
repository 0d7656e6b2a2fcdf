import type { CompositionStore } from '../model/store'
import { isSwitchedOff } from '../model/store/layers'
import type { EditorTrack, TrackKind } from '../model/types'
import { soundTrackWithRoom } from '../workspace/importing/placing'
import { optionalString } from './arguments'
import { requireProject } from './openProject'
import { refuseTool, type ToolArguments, type ToolContext } from './toolRecord'

export function requireTrack(comp: CompositionStore, trackId: string): EditorTrack {
  return (
    comp.composition.tracks.find(({ id }) => id === trackId) ?? refuseTool(`No track with id ${trackId}.`)
  )
}

/** The track that a tool acts on: the one it is told, else the obvious one, else a new one. */
export function resolveToolTrack(context: ToolContext, args: ToolArguments, kind: TrackKind): EditorTrack {
  const comp = requireProject(context)
  const trackId = optionalString(args, 'track_id')
  if (trackId) return requireTrack(comp, trackId)
  return (
    (kind === 'video' ? comp.mainTrack : null) ??
    comp.composition.tracks.find(track => track.kind === kind && !isSwitchedOff(track)) ??
    comp.addTrack(kind) ??
    refuseTool(`This project has no ${kind} track and no room for another.`)
  )
}

/** The layer for sound that begins at a time: one that is free there, so that a voice lies over the music. */
export function resolveSoundTrack(
  context: ToolContext,
  trackId: string | undefined,
  atMs: number | undefined,
  lengthMs: number,
): EditorTrack {
  const comp = requireProject(context)
  if (trackId) return requireTrack(comp, trackId)
  return atMs === undefined ? comp.ensureAudioTrackPublic() : soundTrackWithRoom(comp, atMs, lengthMs)
}
