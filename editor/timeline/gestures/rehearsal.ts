import { toRaw } from 'vue'
import type { CompositionStore } from '../../model/store'
import { createHistory } from '../../model/store/history'
import { moveEdits } from '../../model/store/moving'
import { createSelection } from '../../model/store/selection'
import { inStartOrder, NO_CAPTIONS, type StoreState } from '../../model/store/state'
import { roomInSource, trimEdits } from '../../model/store/trimming'
import type { DragPlan } from '../../model/store/dragPlan'
import { CAPTION_LOOKS } from '../../model/text/captionLooks'
import type { EditorClip, SpeedCurve } from '../../model/types'

/** Where and how long a clip is shown while a gesture lasts: just as it will be once the gesture ends. */
export interface ClipPreview {
  trackId: string
  startMs: number
  durationMs: number
  inMs: number
  speedCurve?: SpeedCurve
}

/** Of the clips that a gesture changes. */
export type ClipPreviews = Map<string, ClipPreview>

export type TrimEdge = 'start' | 'end'

/** What dropping a planned move leads to. */
export function rehearseMove(comp: CompositionStore, plan: DragPlan): ClipPreviews {
  const previews = rehearse(comp, state => moveEdits(state).commitDragPlan(plan))
  for (const { id } of plan.moves) {
    const clip = comp.clipById(id)
    if (clip && !previews.has(id)) previews.set(id, previewOf(clip))
  }
  return previews
}

/** What trimming a clip, and whatever is linked to it, leads to. */
export function rehearseTrim(
  comp: CompositionStore,
  clip: EditorClip,
  edge: TrimEdge,
  deltaMs: number,
): ClipPreviews {
  const previews = rehearse(comp, state => trimEdits(state).trimLinked(clip.id, edge, deltaMs))
  const grownMs = (previews.get(clip.id)?.durationMs ?? clip.durationMs) - clip.durationMs
  const isClosedUp = edge === 'start' && previews.get(clip.id)?.startMs === clip.startMs
  // On the magnetic track a trimmed start goes back to its neighbour, and all that follows moves. Until the
  // release the edge stays under the pointer instead and the rest where it is, as far as there is room before it.
  const byMs = Math.min(grownMs, clip.startMs)
  if (isClosedUp) for (const preview of previews.values()) preview.startMs -= byMs
  return previews
}

/**
 * Tries an edit on a copy of the timeline and answers what it changed. So a gesture can't promise anything else
 * than what its release then does.
 */
function rehearse(comp: CompositionStore, edit: (state: StoreState) => void): ClipPreviews {
  const before = toRaw(toRaw(comp.composition).clips).map(toRaw)
  const state = scratchState(comp, before)
  edit(state)
  const after = new Map(state.composition.clips.map(clip => [clip.id, clip]))
  const previews: ClipPreviews = new Map()
  for (const clip of before) {
    const changed = after.get(clip.id) ?? { ...clip, durationMs: 0 }
    if (!isSamePlace(clip, changed)) previews.set(clip.id, previewOf(changed))
  }
  return previews
}

/** Plain records without undo: an edit of them costs little and nobody sees it. */
function scratchState(comp: CompositionStore, originals: readonly EditorClip[]): StoreState {
  const clips = originals.map(clip => ({ ...clip }))
  const composition = { ...toRaw(comp.composition), tracks: [...toRaw(comp.composition).tracks], clips }
  const byId = new Map(clips.map(clip => [clip.id, clip]))
  const clip = (id: string | null | undefined) => byId.get(id ?? '')
  const groupOf = (key: 'linkGroupId' | 'compoundId') => (one: EditorClip) =>
    one[key] === undefined ? [one] : composition.clips.filter(other => other[key] === one[key])
  const mainTrack = () => composition.tracks.find(({ isMain }) => isMain)
  const combinedWith = groupOf('compoundId')
  const nothing = {
    tracks: [],
    clips: [],
    width: 0,
    height: 0,
    fps: 0,
    extraAspects: [],
    snapMode: false,
    captions: NO_CAPTIONS,
  }

  return {
    isRehearsal: true,
    composition,
    captions: { value: NO_CAPTIONS },
    captionLook: { value: CAPTION_LOOKS[0] },
    selection: createSelection({ clip, clips: () => composition.clips, combinedWith }),
    history: createHistory({
      take: () => nothing,
      apply: () => undefined,
      settle: () => undefined,
      rememberRest: () => () => undefined,
    }),
    clip,
    track: id => composition.tracks.find(track => track.id === id),
    mainTrack,
    isMainClip: ({ trackId }) => trackId === mainTrack()?.id,
    clipsOf: trackId => inStartOrder(composition.clips.filter(one => one.trackId === trackId)),
    insert(one) {
      composition.clips.push(one)
      return one
    },
    remove(concerns) {
      composition.clips = composition.clips.filter(one => !concerns(one))
    },
    linkedWith: groupOf('linkGroupId'),
    combinedWith,
  }
}

function previewOf({ trackId, startMs, durationMs, inMs, speedCurve }: ClipPreview): ClipPreview {
  return { trackId, startMs, durationMs, inMs, speedCurve }
}

export function isSamePlace(a: ClipPreview, b: ClipPreview): boolean {
  return (
    a.startMs === b.startMs && a.durationMs === b.durationMs && a.inMs === b.inMs && a.trackId === b.trackId
  )
}

/** Whether the pointer pulls a clip's edge outwards, further than it can follow. */
export function isPulledPastLimit(
  clip: EditorClip,
  trimmed: ClipPreview,
  edge: TrimEdge,
  deltaMs: number,
): boolean {
  if (clip.sourceType === 'ai-video') return false // its length goes in steps
  if (edge === 'start') return clip.startMs + deltaMs < trimmed.startMs - 1
  // At the end only the source is a limit worth naming: a neighbour can be seen.
  return deltaMs > roomInSource(clip, 'end', deltaMs) + 1
}
