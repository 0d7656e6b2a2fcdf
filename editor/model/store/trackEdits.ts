/*
 * Edits whole layers and removes clips: layers are added, copied, renamed, sized, reordered and
 * deleted, and a few questions about free room are answered. Where a method records history, it
 * does so after its checks and before its first change, so that undo finds the earlier state.
 * Removing clips then settles the layers and sweeps the automatic ones, in that order.
 */
import { toRaw } from 'vue'
import { clamp } from '../numbers'
import { clipEndMs } from '../media'
import type { EditorClip, EditorTrack, TrackKind } from '../types'
import { putOnLayer } from './changingLayers'
import { canAddLayer, insertLayer, isSwitchedOff, newLayer, settleLayers, sweepAutoLayers } from './layers'
import { duplicateOf } from './newClips'
import { endOfLast, firstFreeStart, neighborLimits, packMainTrack } from './placing'
import type { StoreState } from './state'

const MIN_HEIGHT_PX = 54
const MAX_HEIGHT_PX = 220
const MAX_NAME_LENGTH = 40

export function trackEdits(state: StoreState) {
  const { composition, history, selection } = state

  // Settles the layers just when packing moved something, and tells the caller whether it did.
  function pack(): boolean {
    const moved = packMainTrack(state)
    if (moved) settleLayers(state)
    return moved
  }

  function ensureAudioTrack(): EditorTrack {
    const layers = composition.tracks.filter(({ kind }) => kind === 'audio')
    // Prefers a layer that is switched on. If all are off, a new one is made while the limit
    // allows; otherwise the first is used although it is off.
    const first =
      layers.find(layer => !isSwitchedOff(layer)) ?? (canAddLayer(state, 'audio') ? null : layers[0])
    if (first) return first
    const track = newLayer('audio', `Audio ${layers.length + 1}`)
    composition.tracks.push(track)
    // Looked up again so that the caller gets the store's record, not the plain object just
    // pushed. No history is recorded here.
    return state.track(track.id) ?? track
  }

  return {
    canAddTrack: (kind: TrackKind) => canAddLayer(state, kind),

    addTrack(
      kind: TrackKind,
      options: { afterTrackId?: string; autoCreated?: boolean } = {},
    ): EditorTrack | null {
      if (!canAddLayer(state, kind)) return null
      history.record()
      const { afterTrackId, autoCreated } = options
      // A named neighbor decides the place; without one, video goes on top and other kinds to the
      // bottom.
      const place = afterTrackId ? { after: afterTrackId } : kind === 'video' ? 'top' : 'bottom'
      return insertLayer(state, kind, place, autoCreated ? { autoCreated } : {})
    },

    ensureAudioTrack,
    ensureAudioTrackPublic: ensureAudioTrack,
    trackKindOf: (trackId: string) => state.track(trackId)?.kind ?? null,

    // Rounded and held between 54 and 220, so 300 becomes 220. This records no history.
    setTrackHeight(trackId: string, px: number): void {
      const track = state.track(trackId)
      if (track && Number.isFinite(px)) track.height = clamp(Math.round(px), MIN_HEIGHT_PX, MAX_HEIGHT_PX)
    },

    renameTrack(trackId: string, name: string): void {
      const track = state.track(trackId)
      // Trimmed before it is shortened to 40 characters. A blank or unchanged name does nothing
      // and leaves no history step.
      const label = name.trim().slice(0, MAX_NAME_LENGTH)
      if (!track || !label || label === track.label) return
      history.record()
      track.label = label
    },

    toggleTrackDisabled(trackId: string): void {
      const track = state.track(trackId)
      if (!track) return
      history.record()
      track.disabled = !track.disabled
    },

    duplicateTrack(trackId: string): EditorTrack | null {
      const source = state.track(trackId)
      if (!source || !canAddLayer(state, source.kind)) return null
      history.record()
      const { height, disabled } = source
      const track = insertLayer(state, source.kind, { after: trackId }, { height, disabled })
      if (!track) return null
      // The new layer must exist first, as the copies are put on it by id. They join the
      // composition together, once they are all placed.
      const copies = state.clipsOf(trackId).map(duplicateOf)
      for (const copy of copies) putOnLayer(state, copy, track.id)
      composition.clips.push(...copies)
      return track
    },

    removeTrack(trackId: string): boolean {
      const track = state.track(trackId)
      if (!track || track.isMain) return false
      history.record()
      // Filtering the raw array keeps plain records in the new one instead of Vue's proxies;
      // assigning it is what Vue notices.
      composition.tracks = toRaw(composition.tracks).filter(({ id }) => id !== trackId)
      state.remove(clip => clip.trackId === trackId)
      return true
    },

    reorderTrackRelative(trackId: string, otherTrackId: string, place: 'before' | 'after'): void {
      const track = state.track(trackId)
      const other = state.track(otherTrackId)
      if (!track || !other || track.id === other.id || track.kind !== other.kind) return
      const tracks = toRaw(composition.tracks).filter(({ id }) => id !== trackId)
      // Searched after the moved layer was taken out, so the index fits the shortened list: moving
      // A after C in A, B, C finds C at 1 and inserts at 2, giving B, C, A.
      const index = tracks.findIndex(({ id }) => id === otherTrackId)
      tracks.splice(place === 'before' ? index : index + 1, 0, toRaw(track))
      composition.tracks = tracks
    },

    // There is room if the first free start is the asked one; times below 0 count as 0.
    hasRoomAt(trackId: string, atMs: number, durationMs: number): boolean {
      const startMs = Math.max(0, atMs)
      return firstFreeStart(state.clipsOf(trackId), startMs, durationMs) === startMs
    },

    appendPositionOn: (trackId: string) => endOfLast(state.clipsOf(trackId)),
    sweepAutoTracks: () => sweepAutoLayers(state),

    neighborLimits(clipId: string) {
      const clip = state.clip(clipId)
      return clip
        ? neighborLimits(state.clipsOf(clip.trackId), clip)
        : { prevEndMs: 0, nextStartMs: Number.MAX_SAFE_INTEGER }
    },

    isMainClip: (clip: EditorClip) => state.isMainClip(clip),
    snapModeOn: () => composition.snapMode,

    setSnapMode(on: boolean): void {
      if (on === composition.snapMode) return
      // Switching on may move clips, so it gets a history step; switching off moves nothing.
      if (on) history.record()
      composition.snapMode = on
      if (on) settleLayers(state)
    },

    // Relies on clips in start order. Clips at 0–1000, 1500–2000 and 2000.5–3000 give 1, as a
    // distance of up to 1 ms is no gap. Empty time before the first clip counts.
    mainGapCount(): number {
      let gaps = 0
      let reachedMs = 0
      for (const clip of state.clipsOf(state.mainTrack()?.id ?? '')) {
        if (clip.startMs > reachedMs + 1) gaps += 1
        reachedMs = Math.max(reachedMs, clipEndMs(clip))
      }
      return gaps
    },

    packMainTrack: pack,

    // Removes this clip alone; clips linked to it stay.
    removeClip(clipId: string): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      state.remove(({ id }) => id === clipId)
      settleLayers(state)
      sweepAutoLayers(state)
    },

    removeSelectedClips(): void {
      // The ids are copied into a set before the selection is cleared.
      const ids = new Set(selection.actedOn())
      if (ids.size === 0) return
      history.record()
      state.remove(({ id }) => ids.has(id))
      selection.set([])
      settleLayers(state)
      sweepAutoLayers(state)
    },
  }
}
