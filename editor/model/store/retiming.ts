/*
 * Gives a batch of clips, and the clips linked to them, new starts and lengths under one history
 * record made before the first change. They are all placed first. Then whatever collides with them
 * on the same track is moved aside, and the layers are settled last.
 */
import { playbackOfPart, refitMovement } from './cuts'
import { collides, shiftClip } from './placing'
import { moveAside, settleLayers } from './layers'
import type { StoreState } from './state'

export interface ClipPlacement {
  clipId: string
  startMs: number
  durationMs: number
}

export function retimingEdits(state: StoreState) {
  return {
    /** Gives many clips a new start and length at once. Whatever else lies there goes to another layer. */
    retimeClips(placements: readonly ClipPlacement[]): void {
      state.history.record()
      const moved = new Set<string>()
      for (const { clipId, startMs, durationMs } of placements) {
        const clip = state.clip(clipId)
        if (!clip) continue
        // Taken before the inner loop moves anything, so that linked clips get the same shift: a
        // clip going from 2000 to 5000 shifts its whole group by 3000, whatever the starts of the
        // others.
        const shiftMs = startMs - clip.startMs
        for (const member of state.linkedWith(clip)) {
          const formerMs = member.durationMs
          Object.assign(member, playbackOfPart(member, 0, durationMs))
          refitMovement(member, formerMs, 0, state.isMainClip(member))
          shiftClip(state, member, shiftMs)
          moved.add(member.id)
        }
      }
      const taken = state.composition.clips.filter(({ id }) => moved.has(id))
      for (const clip of [...state.composition.clips]) {
        const isInTheWay = taken.some(
          ({ trackId, startMs, durationMs }) =>
            trackId === clip.trackId && collides(clip.startMs, clip.durationMs, startMs, durationMs),
        )
        if (!moved.has(clip.id) && isInTheWay) moveAside(state, clip)
      }
      settleLayers(state)
    },
  }
}
