/*
 * Derives from a clip what a preview layer tells about a medium that can't be shown, with
 * `NO_PLACEHOLDER` as the value that announces nothing.
 */
import { isAiVisualBlock } from '../../model/clipKinds'
import { isOpenSlot } from '../../model/media'
import type { EditorClip } from '../../model/types'
import type { PreviewLayer } from '../stageContract'

type Placeholder = Pick<
  PreviewLayer,
  'brokenFile' | 'aiPending' | 'aiKind' | 'aiStatus' | 'aiPrompt' | 'slotLabel' | 'slotHint'
>

export const NO_PLACEHOLDER: Placeholder = {
  brokenFile: null,
  aiPending: false,
  aiKind: 'video',
  aiStatus: 'empty',
  aiPrompt: '',
  slotLabel: null,
  slotHint: null,
}

/** What stands in for media that are missing, not chosen or not made yet. */
export function placeholderOf(clip: EditorClip): Placeholder {
  // Label and hint are passed on while the slot is open, and are null otherwise even if the clip
  // still has them.
  const open = isOpenSlot(clip)
  // An empty file name counts as none, because `||` turns it into null.
  return {
    brokenFile: clip.unresolved?.fileName || null,
    aiPending: isAiVisualBlock(clip),
    aiKind: clip.sourceType === 'ai-image' ? 'image' : 'video',
    aiStatus: clip.ai?.status ?? 'empty',
    aiPrompt: clip.ai?.prompt ?? '',
    slotLabel: open ? (clip.slot?.label ?? null) : null,
    slotHint: open ? (clip.slot?.hint ?? null) : null,
  }
}
