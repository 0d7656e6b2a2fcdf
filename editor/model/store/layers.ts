import { toRaw } from 'vue'
import { MAX_LAYERS_PER_KIND, TRACK_HEIGHTS } from '../limits'
import { clipEndMs, makeId } from '../media'
import type { EditorClip, EditorTrack, TrackKind } from '../types'
import { putOnLayer } from './changingLayers'
import { copyOf } from './copies'
import { isFree, packMainTrack } from './placing'
import type { StoreState } from './state'

const KIND_WORDS: Record<TrackKind, string> = { video: 'Video', audio: 'Audio', text: 'Text' }

export const CAPTION_LAYER_LABEL = 'Captions'

type LayerPlace = { before: string } | { after: string } | 'top' | 'bottom'

export function canAddLayer({ composition }: StoreState, kind: TrackKind): boolean {
  return composition.tracks.filter(track => track.kind === kind).length < MAX_LAYERS_PER_KIND
}

/** Captions are written anew when their language or look changes, so nothing else goes among them. */
export function isCaptionLayer(state: StoreState, { id, label }: EditorTrack): boolean {
  return (
    label === CAPTION_LAYER_LABEL ||
    state.composition.clips.some(clip => clip.trackId === id && clip.isCaption)
  )
}

export function newLayer(kind: TrackKind, label = KIND_WORDS[kind]): EditorTrack {
  return { id: makeId('trk'), kind, label, height: TRACK_HEIGHTS[kind] }
}

function indexFor(tracks: EditorTrack[], kind: TrackKind, place: LayerPlace): number {
  const orEnd = (index: number) => (index < 0 ? tracks.length : index)
  if (place === 'top') return orEnd(tracks.findIndex(track => track.kind === kind))
  if (place === 'bottom') return orEnd(tracks.findLastIndex(track => track.kind === kind) + 1 || -1)
  if ('before' in place) return orEnd(tracks.findIndex(({ id }) => id === place.before))
  return orEnd(tracks.findIndex(({ id }) => id === place.after) + 1 || -1)
}

/** Makes a layer, without an undo step of its own; null when there are enough of that kind. */
export function insertLayer(
  state: StoreState,
  kind: TrackKind,
  place: LayerPlace,
  fields: Partial<EditorTrack> = {},
): EditorTrack | null {
  if (!canAddLayer(state, kind)) return null
  const { tracks } = state.composition
  const count = tracks.filter(track => track.kind === kind).length
  const index = indexFor(tracks, kind, place)
  tracks.splice(index, 0, { ...newLayer(kind, `${KIND_WORDS[kind]} ${count + 1}`), ...copyOf(fields) })
  return tracks[index] ?? null
}

/** Nobody sees or hears what lies on such a layer. What looks for a free one there would get lost. */
export const isSwitchedOff = (track: EditorTrack | undefined): boolean => track?.disabled === true

export function sweepAutoLayers({ composition }: StoreState): void {
  const used = new Set(composition.clips.map(({ trackId }) => trackId))
  const kept = toRaw(composition.tracks).filter(
    ({ id, autoCreated, isMain }) => !autoCreated || isMain || used.has(id),
  )
  if (kept.length < composition.tracks.length) composition.tracks = kept
}

/** Moves a clip to a layer where it is in nobody's way, at its own time. */
export function moveAside(state: StoreState, clip: EditorClip): boolean {
  const from = state.track(clip.trackId)
  if (!from) return false
  const free = state.composition.tracks.find(
    track =>
      track.kind === from.kind &&
      !track.isMain &&
      isSwitchedOff(track) === isSwitchedOff(from) &&
      isFree(state.clipsOf(track.id), clip.startMs, clip.durationMs),
  )
  const place = from.kind === 'audio' ? { after: from.id } : { before: from.id }
  const target = free ?? insertLayer(state, from.kind, place, { autoCreated: true, disabled: from.disabled })
  if (target) putOnLayer(state, clip, target.id)
  return target !== null
}

export function isLinkedElsewhere(state: StoreState, clip: EditorClip): boolean {
  return state.linkedWith(clip).some(({ trackId }) => trackId !== clip.trackId)
}

function repairLayer(state: StoreState, track: EditorTrack, withPartners: boolean): boolean {
  let before: EditorClip | undefined
  let repaired = false
  for (const clip of state.clipsOf(track.id)) {
    const shiftMs = before ? clipEndMs(before) - clip.startMs : 0
    if (before && shiftMs > 1) {
      repaired = true
      if (withPartners && !track.isMain && isLinkedElsewhere(state, clip) && moveAside(state, clip)) continue
      if (!state.isRehearsal)
        console.warn('[editor] overlap repaired on', track.label, before.label, clip.label)
      const members = state.linkedWith(clip)
      // Two that are linked to each other would never come apart if both moved.
      const alone = !withPartners || members.includes(before)
      for (const member of alone ? [clip] : members) member.startMs += shiftMs
    }
    before = clip
  }
  return repaired
}

/**
 * Ends every edit that changes where clips are or how long: while the magnet is on the main layer has no gaps,
 * and nothing overlaps on any layer.
 */
export function settleLayers(state: StoreState): void {
  if (state.composition.snapMode) packMainTrack(state)
  repairOverlaps(state)
}

/** Moving what is linked can make new overlaps. Clips that chase each other round in circles are parted at last. */
const MAX_REPAIRS = 8

/**
 * Ends overlaps on every layer: a clip that starts before its predecessor's end moves to that end. One that
 * is linked to another layer moves to a free layer instead, so that sound stays with its picture.
 */
function repairOverlaps(state: StoreState): void {
  for (let i = 0; i <= MAX_REPAIRS; i++) {
    const withPartners = i < MAX_REPAIRS
    const repaired = [...state.composition.tracks].filter(track => repairLayer(state, track, withPartners))
    if (repaired.length === 0) return
  }
}
