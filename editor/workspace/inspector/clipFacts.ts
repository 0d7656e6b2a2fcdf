/*
 * Works out, for one clip, what the inspector can show: which tabs it has and which were used,
 * what the Edit tab holds, its kind of motion and its icon. clipFacts asks the composition about
 * the clip's layer and linked clips, and the functions that need those answers take its result
 * beside the clip. The result is a snapshot, so it has to be computed again once the clip, its
 * track or its links change.
 */
import { isAiVisualBlock, isAiVoiceBlock } from '../../model/clipKinds'
import { isNeutralGrade } from '../../model/look/grade'
import { isImageMime, isWorkspaceFile, mediaIcon } from '../../model/media'
import { isFlatEq } from '../../model/sound/eq'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { isAnimateLive } from '../../render/animate/animateViews'
import type { MotionKind } from '../../panels/motion/clipKeyframes'

export type InspectorTab = 'edit' | 'color' | 'eq' | 'motion'

/** What the inspector asks about a clip and the layer it lies on. */
export interface ClipFacts {
  onAudio: boolean
  onVideo: boolean
  /** On a video layer above the main one. */
  isOverlay: boolean
  isPicture: boolean
  showsSound: boolean
  /** Plays its live document instead of footage. */
  isAnimation: boolean
}

export function clipFacts(comp: CompositionStore, clip: EditorClip): ClipFacts {
  const layer = comp.trackKindOf(clip.trackId)
  const isPicture = isImageMime(clip.mimeType)
  // An unknown hasAudio counts as sound; an explicit false rules it out.
  const ownSound = clip.sourceType === 'file' && !isPicture && clip.hasAudio !== false
  // The clip itself is skipped, so that one on an audio track is not taken for its own split-off
  // sound.
  const soundSplitOff = comp
    .linkedSetOf(clip.id)
    .some(id => id !== clip.id && comp.trackKindOf(comp.clipById(id)?.trackId ?? '') === 'audio')
  return {
    onAudio: layer === 'audio',
    onVideo: layer === 'video',
    isOverlay: layer === 'video' && !comp.isMainClip(clip),
    isPicture,
    showsSound: ownSound && !soundSplitOff,
    isAnimation: clip.animate !== undefined && (clip.sourceType === 'animate' || isAnimateLive(clip.id)),
  }
}

export function motionKindOf(clip: EditorClip, { onAudio, isOverlay }: ClipFacts): MotionKind {
  if (onAudio) return 'audio'
  // Asked before isOverlay, since a title on an upper layer would otherwise get 'layer' instead of
  // 'text'.
  if (clip.sourceType === 'text' || clip.sourceType === 'shape') return clip.sourceType
  return isOverlay ? 'layer' : 'zoom'
}

export function isTabAvailable(tab: InspectorTab, clip: EditorClip, facts: ClipFacts): boolean {
  const { sourceType, srcUrl } = clip
  const isVoice = isAiVoiceBlock(clip)
  switch (tab) {
    case 'edit':
      return true
    case 'color':
      return Boolean(srcUrl) && !['text', 'shape'].includes(sourceType) && !isVoice && !facts.onAudio
    case 'eq':
      return Boolean(srcUrl) && sourceType !== 'text' && (facts.onAudio || facts.showsSound)
    case 'motion':
      // On an audio layer there must be a source; on a video layer a clip can move without one.
      return !isVoice && (!facts.onAudio || Boolean(srcUrl))
  }
}

/** Whether something has been changed in a tab. */
export function isTabUsed(tab: InspectorTab, { color, eq, keyframes = [] }: EditorClip): boolean {
  switch (tab) {
    case 'edit':
      return false
    case 'color':
      // A grade in a keyframe counts even if it is neutral, whereas an EQ in a keyframe has to
      // differ from flat.
      return !isNeutralGrade(color) || keyframes.some(keyframe => keyframe.grade)
    case 'eq':
      return !isFlatEq(eq) || keyframes.some(keyframe => !isFlatEq(keyframe.eq))
    case 'motion':
      return keyframes.length > 0
  }
}

type EditContent = 'text' | 'shape' | 'footage' | 'ai' | 'voice' | null

/** Which controls the Edit tab has. */
export function editContentOf(clip: EditorClip, { isAnimation }: ClipFacts): EditContent {
  // Comes first, because a file clip whose animation is live would otherwise end up as 'footage'.
  if (isAnimation) return null
  if (isAiVoiceBlock(clip)) return clip.voice ? 'voice' : null
  // Without its ai data such a block falls through to the checks below.
  if (isAiVisualBlock(clip) && clip.ai) return 'ai'
  if (clip.sourceType === 'text') return clip.text ? 'text' : null
  if (clip.sourceType === 'shape') return clip.shape ? 'shape' : null
  return 'footage'
}

/** Sound of the workspace that may hold a voice worth cleaning. */
export function isRecordedVoice({ sourceType, orgFileId }: EditorClip, { onAudio }: ClipFacts): boolean {
  return onAudio && sourceType === 'file' && isWorkspaceFile(orgFileId)
}

export function clipIcon(clip: EditorClip, { onAudio }: ClipFacts): string {
  if (isAiVoiceBlock(clip)) return 'mdi-account-voice'
  if (clip.sourceType === 'text') return 'mdi-format-text'
  if (clip.sourceType === 'shape') return 'mdi-shape-outline'
  if (clip.animate) return 'mdi-auto-fix'
  return onAudio ? 'mdi-music-note' : mediaIcon(clip.mimeType)
}
