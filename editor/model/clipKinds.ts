import type { EditorClip } from './types'

export function isAiVisualBlock(clip: Pick<EditorClip, 'sourceType'>): boolean {
  return clip.sourceType === 'ai-video' || clip.sourceType === 'ai-image'
}

export function isAiVoiceBlock(clip: Pick<EditorClip, 'sourceType'>): boolean {
  return clip.sourceType === 'ai-voice'
}

/** An animation block, whether it still plays its document or has been rendered into a file. */
export function isAnimateClip(clip: Pick<EditorClip, 'sourceType' | 'animate'>): boolean {
  return clip.animate !== undefined && (clip.sourceType === 'animate' || clip.sourceType === 'file')
}
