import { MAX_SPEED, MIN_CLIP_MS, MIN_SPEED } from '../limits'
import { clamp } from '../numbers'
import { meanSpeed, normalizeSpeedCurve, sourceSpanMs } from '../timing/speed'
import type { ClipTransition, EditorClip, FadeCurve, SpeedCurve } from '../types'
import { assignFields, copyOf } from './copies'
import { stretching } from './cuts'
import { settleLayers } from './layers'
import type { StepOption } from './options'
import { isMagnetic, packMainTrack, roomFor } from './placing'
import type { StoreState } from './state'

/** Shorter fades are none. */
const MIN_FADE_MS = 20

/** The clip that carries a fade or an edge effect: a combined clip fades in on its first and out on its last. */
export function edgeClip(state: StoreState, clip: EditorClip, edge: 'in' | 'out'): EditorClip {
  return state.combinedWith(clip).at(edge === 'in' ? 0 : -1) ?? clip
}

export function speedAndFadeEdits(state: StoreState) {
  const { history } = state

  /**
   * At least this fast, so that each clip still ends before the next one on its layer. What follows on the magnetic
   * layer makes way, with everything linked to it.
   */
  function speedThatFits(clips: EditorClip[], speed: number): number {
    if (clips.some(clip => isMagnetic(state, clip))) return clamp(speed, MIN_SPEED, MAX_SPEED)
    const needed = clips.map(clip => {
      const roomMs = roomFor(state, clip)
      return roomMs > 0 ? sourceSpanMs(clip) / roomMs : 0
    })
    return clamp(Math.max(speed, ...needed), MIN_SPEED, MAX_SPEED)
  }

  /**
   * The end of a gesture settles the layers. Until then only the main one closes up: that follows the speed both
   * ways, while what stepped aside on another layer would not come back.
   */
  function followSpeed(isLive: boolean): void {
    if (!isLive) settleLayers(state)
    else if (state.composition.snapMode) packMainTrack(state)
  }

  /** The clip shows the same footage over a new length. */
  function playAt(clip: EditorClip, speed: number): void {
    const lengthMs = sourceSpanMs(clip) / speed
    delete clip.speedCurve
    clip.speed = speed
    clip.durationMs = Math.max(MIN_CLIP_MS, lengthMs)
  }

  return {
    setClipSpeed(clipId: string, speed: number): void {
      const clip = state.clip(clipId)
      if (!clip || !Number.isFinite(speed)) return
      const members = state.linkedWith(clip)
      const fitting = speedThatFits(members, clamp(speed, MIN_SPEED, MAX_SPEED))
      for (const member of members) stretching(member, () => playAt(member, fitting))
      followSpeed(true)
    },

    setSpeedCurve(clipId: string, curve: SpeedCurve | null, options: StepOption = {}): void {
      const clip = state.clip(clipId)
      if (!clip) return
      const isLive = options.snapshot === false
      if (!isLive) history.record()
      const members = state.linkedWith(clip)
      if (!curve) {
        for (const member of members) stretching(member, () => playAt(member, 1))
        return followSpeed(isLive)
      }
      const wanted = normalizeSpeedCurve(curve)
      const factor = speedThatFits(members, meanSpeed(wanted)) / meanSpeed(wanted)
      const points = wanted.points.map(point => ({ ...point, speed: point.speed * factor }))
      const fitting = Math.abs(factor - 1) < 1e-6 ? wanted : normalizeSpeedCurve({ ...wanted, points })
      for (const member of members) {
        const lengthMs = Math.round(sourceSpanMs(member) / meanSpeed(fitting))
        Object.assign(member, { speedCurve: copyOf(fitting), speed: 1 })
        stretching(member, () => (member.durationMs = Math.max(MIN_CLIP_MS, lengthMs)))
      }
      followSpeed(isLive)
    },

    setClipReversed(clipId: string, reversed: boolean, options: StepOption = {}): void {
      const clip = state.clip(clipId)
      if (!clip || (clip.reversed ?? false) === reversed) return
      if (options.snapshot !== false) history.record()
      for (const member of state.linkedWith(clip)) assignFields(member, { reversed: reversed || undefined })
    },

    setClipFade(clipId: string, edge: 'in' | 'out', durationMs: number): void {
      const clip = state.clip(clipId)
      if (!clip || !Number.isFinite(durationMs)) return
      const owner = edgeClip(state, clip, edge)
      const otherMs = (edge === 'in' ? owner.fadeOutMs : owner.fadeInMs) ?? 0
      const allowed = clamp(durationMs, 0, Math.max(0, owner.durationMs - otherMs))
      const fadeMs = allowed < MIN_FADE_MS ? 0 : allowed
      owner[edge === 'in' ? 'fadeInMs' : 'fadeOutMs'] = fadeMs
      if (fadeMs > 0) owner[edge === 'in' ? 'fadeInCurve' : 'fadeOutCurve'] ??= 'linear'
    },

    setClipFadeCurve(clipId: string, edge: 'in' | 'out', curve: FadeCurve): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      edgeClip(state, clip, edge)[edge === 'in' ? 'fadeInCurve' : 'fadeOutCurve'] = curve
    },

    setClipVolume(clipId: string, volume: number): void {
      const clip = state.clip(clipId)
      if (!clip || !Number.isFinite(volume)) return
      clip.volume = clamp(volume, 0, 2)
      if (clip.volume > 0) clip.muted = false
    },

    setTransition(clipId: string, transition: ClipTransition | null): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      clip.transitionAfter = copyOf(transition)
    },
  }
}
