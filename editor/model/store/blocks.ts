/*
 * Changes the clips that stand for something still to be made: AI pictures and videos, animations
 * and generated voices. Progress is written into the states of the history too, so that undo does
 * not return to work that nobody is doing; a finished file then turns the block into a footage
 * clip. For an AI block that happens in all states at once and is no step of its own, while for an
 * animation or a voice it is a recorded step. Whatever may change a clip's length here ends by
 * settling the layers.
 */
import { MAX_ANIMATE_ASSETS, MAX_ANIMATE_MESSAGES, MIN_CLIP_MS } from '../limits'
import { makeId, NO_LENGTH_LIMIT } from '../media'
import type {
  AiBlockState,
  AnimateAsset,
  AnimateBlock,
  AnimateMessage,
  EditorClip,
  MediaItem,
  VoiceBlock,
} from '../types'
import { assignFields } from './copies'
import { settleLayers } from './layers'
import { changeEverywhere } from './mediaFacts'
import { animateLength, knownLength } from './newClips'
import { roomFor } from './placing'
import type { StoreState } from './state'

/** A file that a block received. */
export type ResultFile = Pick<MediaItem, 'orgFileId' | 'srcUrl'> & { mimeType?: string; durationMs?: number }

const TOKEN = /^[a-z0-9][a-z0-9_-]{0,31}$/

/** The name by which an animation's document calls a picture or video. */
export function assetToken(wanted: string, taken: ReadonlySet<string>): string {
  // “Hero Shot.PNG” becomes “hero-shot”. Cutting at 24 leaves room below the 32 characters of
  // TOKEN for “a-” and a number, and a name with no usable character falls back to “asset”.
  const base =
    wanted
      .toLowerCase()
      .replace(/\.[\p{L}\p{N}]+$/u, '')
      .replace(/[^a-z0-9_-]+/g, '-')
      .replace(/^-+|-+$/g, '')
      .slice(0, 24) || 'asset'
  // Only the start can still be wrong here, as in “_intro”.
  const form = TOKEN.test(base) ? base : `a-${base}`.slice(0, 32)
  let token = form
  for (let count = 2; taken.has(token); count++) token = `${form}-${count}`
  return token
}

export function blockEdits(state: StoreState) {
  const { composition, history } = state

  /**
   * Fills in a block, which is no edit: undoing another one must neither empty it, nor bring back that it is
   * "generating" when nobody is working on it any more. A copy in the clipboard stays as it was copied.
   */
  function fillIn(
    clipId: string,
    key: 'ai' | 'voice',
    patch: Partial<AiBlockState> | Partial<VoiceBlock>,
  ): void {
    // A state in which the block has already become a file has no such field and is passed over,
    // so late progress does not turn it into a block again.
    const concerns = (clip: EditorClip) => clip.id === clipId && clip[key] !== undefined
    const change = (clip: EditorClip) => assignFields<object>(clip[key] ?? {}, patch)
    history.revise(concerns, change)
    // The revision covers the stored states; the clips on the timeline get the change here.
    composition.clips.filter(concerns).forEach(change)
  }

  /** How the work on an animation stands is no edit either. What is written in it is one. */
  function carryStatus(clipId: string, patch: Partial<AnimateBlock>): void {
    const { status, error } = patch
    if (status === undefined) return
    history.revise(
      clip => clip.id === clipId && clip.animate !== undefined,
      ({ animate }) => {
        if (!animate) return
        Object.assign(animate, { status, ...('error' in patch && { error }) })
        // An earlier state may date from before there was a document, and one without it cannot be
        // ready.
        if (status === 'ready' && !animate.html) animate.status = 'empty'
      },
    )
  }

  function animateOf(clipId: string): { clip: EditorClip; animate: AnimateBlock } | null {
    const clip = state.clip(clipId)
    return clip?.animate ? { clip, animate: clip.animate } : null
  }

  return {
    setAiState: (clipId: string, patch: Partial<AiBlockState>) => fillIn(clipId, 'ai', patch),

    resolveAiBlock(clipId: string, media: ResultFile): void {
      const { orgFileId, srcUrl, mimeType, durationMs } = media
      changeEverywhere(
        state,
        clip => clip.id === clipId,
        clip => {
          // Read before the fields change, and afresh for each state: a clip that is a file
          // already keeps its label.
          const isImage = clip.sourceType === 'ai-image'
          const wasBlock = clip.sourceType === 'ai-video' || isImage
          assignFields(clip, {
            sourceType: 'file',
            orgFileId,
            srcUrl,
            mimeType,
            ai: undefined,
            srcDurationMs: isImage ? NO_LENGTH_LIMIT : (knownLength(durationMs) ?? clip.durationMs),
            ...(wasBlock && { label: isImage ? 'AI image' : 'AI video' }),
          })
        },
      )
    },

    updateAnimate(clipId: string, patch: Partial<AnimateBlock>): void {
      const found = animateOf(clipId)
      if (!found) return
      carryStatus(clipId, patch)
      assignFields(found.animate, patch)
    },

    addAnimateMessage(
      clipId: string,
      message: Pick<AnimateMessage, 'role' | 'text' | 'error'>,
    ): AnimateMessage | null {
      const found = animateOf(clipId)
      if (!found) return null
      const { transcript } = found.animate
      transcript.push({ id: makeId('msg'), at: Date.now(), ...message })
      // Pushing first and cutting the surplus from the front keeps the latest messages: with a
      // limit of 200, the 201st drops the oldest.
      if (transcript.length > MAX_ANIMATE_MESSAGES)
        transcript.splice(0, transcript.length - MAX_ANIMATE_MESSAGES)
      return transcript.at(-1) ?? null
    },

    attachAnimateAsset(
      clipId: string,
      asset: Omit<AnimateAsset, 'token'> & { token?: string },
    ): AnimateAsset | null {
      const assets = animateOf(clipId)?.animate.assets
      if (!assets || assets.length >= MAX_ANIMATE_ASSETS) return null
      // The same media attached twice keeps its first token, by which the document may already
      // call it.
      const attached = assets.find(({ mediaId }) => mediaId === asset.mediaId)
      if (attached) return attached
      const taken = new Set(assets.map(({ token }) => token))
      assets.push({ ...asset, token: assetToken(asset.token ?? asset.name, taken) })
      return assets.at(-1) ?? null
    },

    detachAnimateAsset(clipId: string, token: string): void {
      const found = animateOf(clipId)
      if (found) found.animate.assets = found.animate.assets.filter(asset => asset.token !== token)
    },

    setAnimateDuration(clipId: string, wantedMs: number): void {
      const found = animateOf(clipId)
      if (!found || !Number.isFinite(wantedMs)) return
      history.record()
      const { clip, animate } = found
      const durationMs = animateLength(wantedMs)
      // A rendered file holds the old length, so the clip goes back to its document and loses what
      // belonged to the file.
      if (clip.sourceType === 'file') {
        for (const key of ['orgFileId', 'srcUrl', 'mimeType', 'srcDurationMs', 'alphaVideo'] as const)
          delete clip[key]
        Object.assign(clip, { sourceType: 'animate', inMs: 0 })
        animate.status = animate.html ? 'ready' : 'empty'
      }
      animate.durationMs = durationMs
      // The animation remembers the full length while the clip takes what fits: with 60 000 ms
      // asked and 8000 free, the clip gets 8000, though never less than MIN_CLIP_MS.
      clip.durationMs = Math.max(MIN_CLIP_MS, Math.min(durationMs, roomFor(state, clip)))
      settleLayers(state)
    },

    resolveAnimateRender(clipId: string, file: ResultFile & { alpha?: boolean }): void {
      const found = animateOf(clipId)
      if (!found) return
      const { clip, animate } = found
      const done = { status: 'ready', error: null } as const
      // Before the step, so that undo brings back the document and not a render that goes on for ever.
      carryStatus(clipId, done)
      Object.assign(animate, done)
      history.record()
      const { orgFileId, srcUrl, mimeType = 'video/webm', alpha } = file
      // An unknown length leaves the clip as long as it was; a known one can only shorten it, so
      // 5000 ms with a file of 4000 become 4000.
      const durationMs = knownLength(file.durationMs)
      assignFields(clip, {
        sourceType: 'file',
        orgFileId,
        srcUrl,
        mimeType,
        inMs: 0,
        unresolved: undefined,
        muted: true,
        hasAudio: false,
        srcDurationMs: durationMs,
        durationMs: Math.min(clip.durationMs, durationMs ?? Infinity),
        alphaVideo: alpha ? true : undefined,
        ...((!clip.label || clip.label === 'AI Animate') && { label: 'Animation' }),
      })
      assignFields(animate, {
        renderedHtml: animate.html,
        renderedAt: Date.now(),
        renders: animate.renders + 1,
      })
      settleLayers(state)
    },

    setVoiceState: (clipId: string, patch: Partial<VoiceBlock>) => fillIn(clipId, 'voice', patch),

    resolveVoiceBlock(clipId: string, file: ResultFile): void {
      const clip = state.clip(clipId)
      if (!clip) return
      // Comes before the step, so that undo brings back the voice block as done and not as still
      // at work.
      fillIn(clipId, 'voice', { status: 'done' })
      history.record()
      const { orgFileId, srcUrl, mimeType = 'audio/mpeg' } = file
      // Unlike an animation, a voice may also lengthen its clip; the clips after it make way when
      // the layers settle.
      const durationMs = knownLength(file.durationMs)
      assignFields(clip, {
        sourceType: 'file',
        orgFileId,
        srcUrl,
        mimeType,
        voice: undefined,
        srcDurationMs: durationMs ?? clip.durationMs,
        ...(durationMs && { durationMs }),
      })
      settleLayers(state)
    },
  }
}
