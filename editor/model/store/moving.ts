/*
 * Turns drags and direct moves of clips into changes of the composition, in two stages.
 * planDragMove works out a plan from a view of the state and changes nothing itself;
 * commitDragPlan carries a plan out as one undo step. moveClip, moveClipToTrack and
 * moveClipToNewLayer are the same two stages run at once through moveTo. A plan names clips and
 * layers by id, so ids that are gone by the time of the commit are passed over.
 */
import { toRaw } from 'vue'
import { isCut } from '../clipTransitions'
import { clipEndMs } from '../media'
import type { EditorClip, EditorTrack } from '../types'
import { planDrag, type DragOptions, type DragPlan, type DragScene } from './dragPlan'
import { putOnLayer } from './changingLayers'
import { canAddLayer, insertLayer, settleLayers, sweepAutoLayers } from './layers'
import { shiftClip } from './placing'
import type { StoreState } from './state'

export function moveEdits(state: StoreState) {
  const { composition, history } = state

  function scene(): DragScene {
    // The planner gets the plain objects behind Vue's proxies, which spares it the tracking of
    // each read. They are the live objects, not copies: a write to them would change the
    // composition without Vue noticing.
    const plain = toRaw(composition)
    return {
      clips: plain.clips.map(toRaw),
      tracks: plain.tracks.map(toRaw),
      clip: id => toRaw(state.clip(id)),
      clipsOf: trackId => state.clipsOf(trackId).map(toRaw),
      linkedWith: clip => state.linkedWith(clip).map(toRaw),
    }
  }

  function planDragMove(
    clipIds: string[],
    anchorId: string,
    deltaMs: number,
    options: DragOptions = {},
  ): DragPlan {
    return planDrag(scene(), clipIds, anchorId, deltaMs, options)
  }

  /** Makes the planned layers that some clip goes to. Answers their ids by spawn key. */
  function makeLayers(plan: DragPlan): Map<string, string> {
    // A spawn that no move or displaced clip refers to is skipped, so no empty layer is made for
    // it.
    const used = new Set([...plan.moves, ...plan.displaced].map(({ spawnKey }) => spawnKey))
    const layers = new Map<string, string>()
    for (const { key, kind, anchorTrackId, place, autoCreated } of plan.spawns) {
      if (!used.has(key)) continue
      const beside =
        anchorTrackId && (place === 'above' ? { before: anchorTrackId } : { after: anchorTrackId })
      const where = beside || (place === 'above' ? 'top' : 'bottom')
      // The new layer takes over whether its anchor is switched off, so a clip does not become
      // visible or audible by moving beside a disabled layer.
      const layer = insertLayer(state, kind, where, {
        ...(autoCreated && { autoCreated }),
        disabled: state.track(anchorTrackId)?.disabled,
      })
      if (layer) layers.set(key, layer.id)
    }
    return layers
  }

  function place(clip: EditorClip, { startMs, cutMs = 0 }: { startMs: number; cutMs?: number }): void {
    // A cut is expressed as a start before 0, which shiftClip trims. A clip at 500 with startMs 0
    // and cutMs 200 is shifted by -700 to -200, so it loses its first 200 ms and starts at 0.
    shiftClip(state, clip, startMs - cutMs - clip.startMs)
  }

  /** A transition needs a next clip to lead to. */
  function dropLostTransition(clip: EditorClip): void {
    if (!clip.transitionAfter) return
    // The next clip may begin up to 1 ms before this one ends and still count as following, as
    // rounding can leave such an overlap.
    const next = state
      .clipsOf(clip.trackId)
      .find(other => other.id !== clip.id && other.startMs >= clipEndMs(clip) - 1)
    if (!next || !isCut(clip, next)) clip.transitionAfter = null
  }

  function commitDragPlan(plan: DragPlan): boolean {
    if (plan.moves.length === 0) return false
    // Recorded before the layers are made, so that undo removes them too.
    history.record()
    const layers = makeLayers(plan)

    for (const { id, spawnKey, startMs } of plan.displaced) {
      const clip = state.clip(id)
      if (!clip) continue
      putOnLayer(state, clip, layers.get(spawnKey) ?? clip.trackId)
      place(clip, { startMs })
    }

    const named = new Set([...plan.moves, ...plan.displaced, ...plan.pushed].map(({ id }) => id))
    // The shifts are measured before any clip is placed, because placing changes startMs and the
    // partners below need the same distance.
    const pushed = plan.pushed.flatMap(entry => {
      const clip = state.clip(entry.id)
      return clip ? [{ clip, entry, shiftMs: entry.startMs - clip.startMs }] : []
    })
    for (const { clip, entry } of pushed) place(clip, entry)
    for (const { clip, shiftMs } of pushed) {
      for (const partner of shiftMs === 0 ? [] : state.linkedWith(clip)) {
        // Clips that the plan places itself are left alone, the pushed clip among them. Adding the
        // partner keeps it from being shifted twice when two pushed clips are linked to it.
        if (named.has(partner.id)) continue
        named.add(partner.id)
        shiftClip(state, partner, shiftMs)
      }
    }

    const moved = plan.moves.flatMap(move => {
      const clip = state.clip(move.id)
      if (!clip) return []
      const trackId = move.spawnKey ? layers.get(move.spawnKey) : move.trackId
      putOnLayer(state, clip, trackId ?? clip.trackId)
      place(clip, move)
      return [clip]
    })
    // Waits until every moved clip has its place, since the clip that a transition leads to may
    // have moved as well.
    moved.forEach(dropLostTransition)

    settleLayers(state)
    sweepAutoLayers(state)
    return true
  }

  /** Moves a clip, with what is linked to it, so that it starts at a time. */
  function moveTo(clip: EditorClip, atMs: number, options: DragOptions): boolean {
    const ids = state.linkedWith(clip).map(({ id }) => id)
    return commitDragPlan(planDragMove(ids, clip.id, atMs - clip.startMs, options))
  }

  return {
    planDragMove,
    commitDragPlan,

    moveClip(
      clipId: string,
      toMs: number,
      options: { snapToleranceMs?: number; playheadMs?: number } = {},
    ): void {
      const clip = state.clip(clipId)
      const { snapToleranceMs, playheadMs = 0 } = options
      const snapping = { snapEnabled: snapToleranceMs !== undefined, snapTolMs: snapToleranceMs, playheadMs }
      if (clip) moveTo(clip, toMs, snapping)
    },

    moveClipToTrack(clipId: string, trackId: string, atMs: number): void {
      const clip = state.clip(clipId)
      const track = state.track(trackId)
      // Nothing happens for an unknown clip or layer, the layer it is on already, or one of
      // another kind.
      if (!clip || !track || track.id === clip.trackId || track.kind !== state.track(clip.trackId)?.kind)
        return
      moveTo(clip, atMs, { targetTrackId: trackId })
    },

    moveClipToNewLayer(clipId: string, newLayer: 'above' | 'below', atMs: number): EditorTrack | null {
      const clip = state.clip(clipId)
      const kind = state.track(clip?.trackId)?.kind
      if (!clip || !kind || !canAddLayer(state, kind)) return null
      const before = new Set(composition.tracks.map(({ id }) => id))
      moveTo(clip, atMs, { newLayer })
      // The new layer is recognised by an id that was not there before. The kind is compared
      // because linked clips of another kind may have been given new layers in the same move.
      return composition.tracks.find(track => track.kind === kind && !before.has(track.id)) ?? null
    },
  }
}
