import { clipEndMs, makeId } from '../media'
import type { EditorClip, EditorTrack, TrackKind } from '../types'
import { putOnLayer } from './changingLayers'
import { copyOf } from './copies'
import { insertLayer, isSwitchedOff, settleLayers, sweepAutoLayers } from './layers'
import { duplicateOf } from './newClips'
import { askedTime, firstFreeStart, isFree } from './placing'
import type { StoreState } from './state'

/** Copied clips, as they were. One for the whole page, so that a copy pastes in any of its editors. */
export interface EditorClipboard {
  items: ClipboardItem[]
  spanMs: number
}

interface ClipboardItem {
  clip: EditorClip
  /** From the earliest copied start. */
  offsetMs: number
  trackId: string
  kind: TrackKind
  isMain: boolean
}

const EMPTY: EditorClipboard = { items: [], spanMs: 0 }
let clipboard = EMPTY

/** Tells the copied clips what has become of a file or block since they were copied. */
export function reviseClipboard(
  concerns: (clip: EditorClip) => boolean,
  change: (clip: EditorClip) => void,
): void {
  for (const { clip } of clipboard.items) if (concerns(clip)) change(clip)
}

/** Somebody else works here from now on, or elsewhere. */
export function emptyClipboard(): void {
  clipboard = EMPTY
}

/** New ids for old ones, the same for each old one. */
function renamer(prefix: string): (oldId: string) => string {
  const ids = new Map<string, string>()
  return oldId => {
    const id = ids.get(oldId) ?? makeId(prefix)
    ids.set(oldId, id)
    return id
  }
}

export function clipboardEdits(state: StoreState) {
  const { composition, history, selection } = state

  /** The selected clips with all that is linked to them. */
  function copied(): EditorClipboard {
    const ids = new Set(selection.clips().flatMap(clip => state.linkedWith(clip).map(({ id }) => id)))
    const clips = composition.clips.filter(({ id }) => ids.has(id))
    if (clips.length === 0) return EMPTY
    const startMs = Math.min(...clips.map(clip => clip.startMs))
    return {
      spanMs: Math.max(...clips.map(clipEndMs)) - startMs,
      items: clips.map(clip => ({
        clip: copyOf(clip),
        offsetMs: clip.startMs - startMs,
        trackId: clip.trackId,
        kind: state.track(clip.trackId)?.kind ?? 'video',
        isMain: state.isMainClip(clip),
      })),
    }
  }

  function paste({ items }: EditorClipboard, atMs: number): string[] {
    if (items.length === 0) return []
    history.record()
    const pasteMs = askedTime(atMs)
    const chosen = new Map<string, EditorTrack>()
    const newLink = renamer('lnk')
    const newCompound = renamer('cmp')

    function layerFor({ trackId, kind }: ClipboardItem, startMs: number, durationMs: number) {
      const own = state.track(trackId)
      const isOpen = (track: EditorTrack | undefined) =>
        track?.kind === kind &&
        isSwitchedOff(track) === isSwitchedOff(own) &&
        isFree(state.clipsOf(track.id), startMs, durationMs)
      return (
        [chosen.get(trackId), own, ...composition.tracks].find(isOpen) ??
        insertLayer(state, kind, kind === 'video' ? 'top' : 'bottom', { disabled: own?.disabled }) ??
        own ??
        composition.tracks.find(track => track.kind === kind)
      )
    }

    const ids = items.flatMap(item => {
      const { durationMs, linkGroupId, compoundId } = item.clip
      const startMs = pasteMs + item.offsetMs
      const track = layerFor(item, startMs, durationMs)
      if (!track) return []
      chosen.set(item.trackId, track)
      const clip = duplicateOf(item.clip)
      putOnLayer(state, clip, track.id, item.isMain)
      const others = state.clipsOf(track.id)
      // Overlaps too small to matter must not send a clip behind the next one, away from what it is linked to.
      const fits = isFree(others, startMs, durationMs)
      clip.startMs = fits ? startMs : firstFreeStart(others, startMs, durationMs)
      if (linkGroupId) clip.linkGroupId = newLink(linkGroupId)
      if (compoundId) clip.compoundId = newCompound(compoundId)
      return [state.insert(clip).id]
    })
    settleLayers(state)
    sweepAutoLayers(state)
    selection.set(ids)
    return ids
  }

  return {
    hasClipboard: () => clipboard.items.length > 0,

    copySelection(): number {
      const copy = copied()
      if (copy.items.length > 0) clipboard = copy
      return copy.items.length
    },

    pasteClips: (atMs: number) => paste(clipboard, atMs),

    duplicateSelection(): string[] {
      const endMs = Math.max(...selection.clips().map(clipEndMs))
      return paste(copied(), endMs)
    },
  }
}
