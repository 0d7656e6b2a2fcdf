/*
 * Builds the edits that put new clips on the timeline and that part sound from picture, as
 * functions sharing one store state. Edits that can refuse do so before history.record(), and the
 * layers and clips change only after it, so a refusal costs no undo step and one undo takes back
 * the whole edit. Files find their place through insertPosition, which may push neighbours aside;
 * blocks, titles and shapes go through addBlock, which looks for a gap and moves nothing. Both
 * ways end with the new clip selected and a call to settleLayers.
 */
import { clipEndMs, isAudioMime, isImageMime, NO_LENGTH_LIMIT } from '../media'
import { keyframesOf, removeChannels, SOUND_CHANNELS } from '../motion/keyframeChannels'
import { shapePreset } from '../shapes'
import { textPreset } from '../text/textPresets'
import type { EditorClip, EditorTrack, MediaItem, SourceType } from '../types'
import { DEFAULT_STILL_MS, MIN_CLIP_MS } from '../limits'
import { clamp } from '../numbers'
import { copyOf } from './copies'
import {
  canAddLayer,
  insertLayer,
  isCaptionLayer,
  isLinkedElsewhere,
  isSwitchedOff,
  settleLayers,
} from './layers'
import {
  AI_VIDEO_MS,
  animateLength,
  fileClip,
  newAnimateBlock,
  newClip,
  newVoiceBlock,
  TITLE_MS,
  VOICE_BLOCK_MS,
} from './newClips'
import { askedTime, endOfLast, firstFreeStart, isFree, middleOf, shiftClip } from './placing'
import type { StoreState } from './state'

/**
 * Spread into every transform that uses it, so that moving one block does not move another.
 */
const CENTRED = { xPct: 50, yPct: 50, scale: 1 }

/** Clips nearer than this continue each other. */
const NEIGHBOUR_GAP_MS = 40

/** What of a source is laid on the timeline; all of it when nothing is said. */
export interface SourcePart {
  /**
   * Where in the source to begin; a missing value or NaN counts as 0.
   */
  inMs?: number
  /**
   * Wanted length, cut to what the source still has after inMs.
   */
  durationMs?: number
}

/**
 * Sets inMs first, since the length depends on what is left behind it. With a source of 10,000 ms,
 * inMs 4000 and a wanted length of 8000, the clip gets 6000.
 */
function takePart(clip: EditorClip, { inMs = 0, durationMs }: SourcePart): void {
  const sourceMs = clip.srcDurationMs ?? NO_LENGTH_LIMIT
  // The upper bound keeps at least MIN_CLIP_MS of source after the start, and the inner maximum
  // stops it from going below 0 for a very short source.
  clip.inMs = clamp(Math.round(inMs) || 0, 0, Math.max(0, sourceMs - MIN_CLIP_MS))
  const leftMs = sourceMs - clip.inMs
  // The minimum is applied last and so wins over the length that is left.
  clip.durationMs = Math.max(MIN_CLIP_MS, Math.min(Math.round(durationMs ?? clip.durationMs), leftMs))
}

export function addEdits(state: StoreState) {
  const { composition, history, selection } = state

  function addAndSelect(clip: EditorClip): EditorClip {
    // The id comes from the clip that insert answers, and callers go on with that same clip.
    const added = state.insert(clip)
    selection.primaryId.value = added.id
    return added
  }

  /**
   * Makes room for a new clip and answers its start. It goes between the clips whose middles lie before and
   * after the asked time; those after it move right, on the magnetic track by its whole length, elsewhere as
   * far as they must.
   */
  function insertPosition(trackId: string, atMs: number, durationMs: number): number {
    // The new clip must not be on the layer yet, or it would be counted among its own neighbours.
    // Others may already have been shifted when this returns, so history has to be recorded before
    // the call.
    const clips = state.clipsOf(trackId)
    const isMagnetic = composition.snapMode && trackId === state.mainTrack()?.id
    // An open place is enough on an ordinary layer. The magnetic one goes on regardless, because a
    // clip there must follow the previous one without a gap.
    const isOpen = isFree(clips, atMs, durationMs)
    if (isOpen && !isMagnetic) return firstFreeStart(clips, atMs, durationMs)

    // Counting works as an index because the clips come in time order. The comparison is strict: a
    // clip whose middle is exactly at the asked time ends up after the new one.
    const index = clips.filter(clip => middleOf(clip) < atMs).length
    const later = clips.slice(index)
    const next = later[0]
    // Not magnetic, the start stays between the previous end and the next start. With clips at
    // 0–2000 and 5000–7000, a file of 4000 ms asked for at 3000 starts at 3000 and pushes the
    // second clip to 7000.
    const previousEndMs = endOfLast(clips.slice(0, index))
    const startMs =
      isMagnetic || !next ? previousEndMs : Math.max(previousEndMs, Math.min(atMs, next.startMs))

    // A trial run before anything moves: cursorMs follows the end of the row as the pushed clips
    // would line up behind the new one. A clip starting at or after it is not reached, so the
    // check can stop there.
    if (!isMagnetic && state.track(trackId)?.kind === 'audio') {
      let cursorMs = startMs + durationMs
      for (const clip of later) {
        if (clip.startMs >= cursorMs) break
        // Moving it would take its picture along.
        if (isLinkedElsewhere(state, clip)) return firstFreeStart(clips, atMs, durationMs)
        cursorMs += clip.durationMs
      }
    }

    let endMs = startMs + durationMs
    // Linked clips move as a group, so a member further along this layer may have been shifted
    // already and must not move twice.
    const moved = new Set<string>()
    for (const clip of later) {
      if (moved.has(clip.id)) continue
      if (!isMagnetic && clip.startMs >= endMs) break
      // Off the magnetic track, a clip moves just by its overlap, so gaps absorb part of the push.
      // If the new clip ends at 5000, a clip at 2000–4000 moves by 3000 to end at 7000, and one at
      // 4500 then moves by 2500.
      const shiftMs = Math.max(0, Math.round(isMagnetic ? durationMs : endMs - clip.startMs))
      for (const member of shiftMs > 0 ? state.linkedWith(clip) : []) {
        shiftClip(state, member, shiftMs)
        moved.add(member.id)
      }
      // Read after the shift, so that the next clip is measured against the new end.
      endMs = clipEndMs(clip)
    }
    return startMs
  }

  /** Puts a block on a layer's first free place. */
  function addBlock(
    trackId: string,
    sourceType: SourceType,
    atMs: number | undefined,
    fields: Partial<EditorClip> & Pick<EditorClip, 'label' | 'durationMs'>,
  ): EditorClip {
    // Records no history itself; callers do that first, as they may also have to create the layer.
    const clips = state.clipsOf(trackId)
    // Without a time the block goes after the last clip. With one, it may land later than asked if
    // the gap there is too short for it.
    const startMs = firstFreeStart(
      clips,
      atMs === undefined ? endOfLast(clips) : askedTime(atMs),
      fields.durationMs,
    )
    const added = addAndSelect(newClip(trackId, sourceType, { startMs, ...fields }))
    settleLayers(state)
    return added
  }

  /** Whether a new title or shape fits on a layer at its time. */
  function isOpenAt({ id }: EditorTrack, startMs: number): boolean {
    // Clips that merely touch the span do not block it. Asking for the exact time matters, since
    // addBlock would otherwise slide the title or shape to a later gap.
    return state.clipsOf(id).every(clip => clip.startMs >= startMs + TITLE_MS || clipEndMs(clip) <= startMs)
  }

  // True while a film still carries its sound itself. A missing hasAudio counts as having sound; a
  // linked clip on an audio layer means that the sound already has a clip of its own.
  function ownsItsSound(clip: EditorClip): boolean {
    if (clip.sourceType !== 'file' || clip.hasAudio === false || clip.audioDetached) return false
    if (isImageMime(clip.mimeType) || isAudioMime(clip.mimeType)) return false
    return !state
      .linkedWith(clip)
      .some(member => member.id !== clip.id && state.track(member.trackId)?.kind === 'audio')
  }

  return {
    ownsItsSound,

    addFileClip(trackId: string, media: MediaItem, atMs?: number, part: SourcePart = {}): EditorClip {
      history.record()
      // The start of 0 is provisional: takePart must settle the length before insertPosition can
      // tell how much room is needed.
      const clip = fileClip(trackId, media, 0)
      takePart(clip, part)
      if (media.hasAudio === false) clip.hasAudio = false
      const askedMs = atMs === undefined ? endOfLast(state.clipsOf(trackId)) : askedTime(atMs)
      clip.startMs = insertPosition(trackId, askedMs, clip.durationMs)
      const added = addAndSelect(clip)
      settleLayers(state)
      return added
    },

    addAiBlock(trackId: string, kind: 'video' | 'image', atMs?: number): EditorClip | null {
      // Asked before history.record(), so that a wrong layer leaves no undo step.
      if (state.track(trackId)?.kind !== 'video') return null
      history.record()
      const ai = { prompt: '', status: 'empty', mode: 'continuous' } as const
      // The still gets NO_LENGTH_LIMIT as its source length, because a picture can be held for as
      // long as wanted.
      return kind === 'video'
        ? addBlock(trackId, 'ai-video', atMs, { label: 'AI video', durationMs: AI_VIDEO_MS, muted: true, ai })
        : addBlock(trackId, 'ai-image', atMs, {
            label: 'AI image',
            durationMs: DEFAULT_STILL_MS,
            srcDurationMs: NO_LENGTH_LIMIT,
            muted: true,
            ai,
          })
    },

    addAnimateBlock(trackId: string, atMs?: number, lengthMs?: number): EditorClip | null {
      if (state.track(trackId)?.kind !== 'video') return null
      history.record()
      // One limited length serves both the clip and the animate data, so the two agree.
      const durationMs = animateLength(lengthMs)
      const { width, height, fps } = composition
      return addBlock(trackId, 'animate', atMs, {
        label: 'AI Animate',
        durationMs,
        muted: true,
        transform: { ...CENTRED },
        animate: newAnimateBlock({ width, height, fps, durationMs }),
      })
    },

    addVoiceBlock(
      trackId: string,
      atMs?: number,
      { lengthMs = VOICE_BLOCK_MS, label = 'Voiceover' } = {},
    ): EditorClip | null {
      // Voice blocks go on audio layers only; lengthMs is taken as given.
      if (state.track(trackId)?.kind !== 'audio') return null
      history.record()
      return addBlock(trackId, 'ai-voice', atMs, {
        label,
        durationMs: lengthMs,
        voice: newVoiceBlock(),
      })
    },

    addTextClip(presetKey: string, atMs: number, trackId?: string): EditorClip | null {
      const startMs = askedTime(atMs)
      const asked = state.track(trackId)
      const isFull = !canAddLayer(state, 'text')
      const ordinary = composition.tracks.filter(
        track => track.kind === 'text' && !isSwitchedOff(track) && !isCaptionLayer(state, track),
      )
      // At the layer limit, the first ordinary text layer is used even when it is occupied at this
      // time; addBlock then moves the title to a later free place.
      const free = ordinary.find(track => isOpenAt(track, startMs)) ?? (isFull ? ordinary[0] : undefined)
      // A text layer named by the caller wins, even if it is switched off or holds captions. A
      // named layer of another kind is ignored.
      const found = asked?.kind === 'text' ? asked : free
      if (!found && isFull) return null
      history.record()
      // Marked autoCreated so that the layer goes away with its last clip.
      const track = found ?? insertLayer(state, 'text', 'top', { autoCreated: true })
      if (!track) return null
      const { label, style } = textPreset(presetKey)
      return addBlock(track.id, 'text', startMs, {
        label,
        durationMs: TITLE_MS,
        volume: 0,
        muted: true,
        text: copyOf(style),
      })
    },

    addShapeClip(presetKey: string, atMs: number, trackId?: string): EditorClip | null {
      const startMs = askedTime(atMs)
      const asked = state.track(trackId)
      // The main layer takes a shape only when it is named. In the search it is left out, as are
      // layers that are switched off.
      const found =
        asked?.kind === 'video'
          ? asked
          : composition.tracks.find(
              track =>
                track.kind === 'video' && !track.isMain && !isSwitchedOff(track) && isOpenAt(track, startMs),
            )
      // Unlike a title, a shape has no crowded layer to fall back on, so at the limit the answer
      // is null.
      if (!found && !canAddLayer(state, 'video')) return null
      history.record()
      const track = found ?? insertLayer(state, 'video', 'top', { autoCreated: true })
      if (!track) return null
      const { label, kind, style } = shapePreset(presetKey)
      // A new object, so scaling the height below leaves the preset as it was.
      const shape = copyOf({ kind, ...style })
      // The presets are made for a wide frame; a circle is round in every one.
      if (kind === 'circle') {
        // At 1920 × 1080 the factor is 1. At 1080 × 1920 it is 0.5625 / 1.778, about 0.316, which
        // makes the height in pixels equal to the width again.
        shape.heightPct *= composition.width / composition.height / (16 / 9)
      }
      return addBlock(track.id, 'shape', startMs, {
        label,
        durationMs: TITLE_MS,
        volume: 0,
        muted: true,
        transform: { ...CENTRED },
        shape,
      })
    },

    detachAudio(clipId: string): EditorClip | null {
      const clip = state.clip(clipId)
      if (!clip || !ownsItsSound(clip)) return null
      const own = state.track(clip.trackId)
      // The layer must be free at exactly the film's start, because a later place would put the
      // sound out of step. It must also be switched on or off like the film's own layer, so that
      // what was heard stays heard and what was silent stays silent.
      const free = composition.tracks.find(
        track =>
          track.kind === 'audio' &&
          isSwitchedOff(track) === isSwitchedOff(own) &&
          firstFreeStart(state.clipsOf(track.id), clip.startMs, clip.durationMs) === clip.startMs,
      )
      if (!free && !canAddLayer(state, 'audio')) return null
      history.record()
      // A new layer takes over the disabled state for the same reason.
      const track = free ?? insertLayer(state, 'audio', 'bottom', { disabled: own?.disabled })
      if (!track) return null

      // All sound settings are read here, before the film is muted and its volume set back to 1.
      const { orgFileId, srcUrl, mimeType, srcDurationMs, startMs, durationMs, inMs, volume } = clip
      const { speed, speedCurve, reversed, eq } = clip
      // A fade that is 0 or missing spreads to nothing further down, which leaves out its curve
      // too.
      const { fadeInMs, fadeOutMs, fadeInCurve, fadeOutCurve } = clip
      // Has to come before removeChannels, which takes these channels off the film.
      const keyframes = keyframesOf(clip, SOUND_CHANNELS)
      const sound = newClip(track.id, 'file', {
        orgFileId,
        srcUrl,
        mimeType,
        srcDurationMs,
        startMs,
        durationMs,
        inMs,
        volume,
        speed,
        speedCurve,
        reversed,
        eq,
        keyframes: keyframes.length > 0 ? keyframes : undefined,
        ...(fadeInMs && { fadeInMs, fadeInCurve }),
        ...(fadeOutMs && { fadeOutMs, fadeOutCurve }),
        label: `${clip.label || 'Clip'} audio`,
      })
      // audioDetached makes ownsItsSound false from now on, so the same sound cannot be taken off
      // twice.
      Object.assign(clip, { muted: true, volume: 1, audioDetached: true })
      delete clip.eq
      removeChannels(clip, SOUND_CHANNELS)
      // Objects such as eq were handed over by reference, so the sound is copied before it is
      // added.
      return addAndSelect(copyOf(sound))
    },

    detachLink(clipId: string): void {
      const clip = state.clip(clipId)
      if (!clip?.linkGroupId) return
      history.record()
      // The group is gathered before the loop, because deleting linkGroupId breaks the link it is
      // found by.
      const members = state.linkedWith(clip)
      const isOnAudio = (member: EditorClip) => state.track(member.trackId)?.kind === 'audio'
      const soundIsApart = members.some(isOnAudio)
      for (const member of members) {
        // Without a member on an audio layer nothing is marked, and a film goes on owning its
        // sound.
        if (soundIsApart && !isOnAudio(member) && !isAudioMime(member.mimeType)) member.audioDetached = true
        delete member.linkGroupId
      }
    },

    linkedSetOf(clipId: string): string[] {
      const clip = state.clip(clipId)
      // The answer includes the clip itself, and an unknown id comes back alone.
      return clip ? state.linkedWith(clip).map(({ id }) => id) : [clipId]
    },

    aiNeighbors(clipId: string): { left: EditorClip | null; right: EditorClip | null } {
      const clip = state.clip(clipId)
      if (!clip) return { left: null, right: null }
      // Just file clips with both orgFileId and srcUrl count; generated blocks and files without a
      // source are passed over.
      const footage = state
        .clipsOf(clip.trackId)
        .filter(
          ({ id, sourceType, orgFileId, srcUrl }) =>
            id !== clip.id && sourceType === 'file' && orgFileId && srcUrl,
        )
      // Works for a small gap and a small overlap alike: ends at 1000 and 1010 touch, while a
      // distance of exactly 40 does not.
      const touches = (oneMs: number, otherMs: number) => Math.abs(oneMs - otherMs) < NEIGHBOUR_GAP_MS
      return {
        left: footage.find(other => touches(clipEndMs(other), clip.startMs)) ?? null,
        right: footage.find(other => touches(other.startMs, clipEndMs(clip))) ?? null,
      }
    },
  }
}
