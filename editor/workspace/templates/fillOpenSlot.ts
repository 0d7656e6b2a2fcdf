import { countText } from '../../model/countText'
import type { MediaItem } from '../../model/types'
import type { EditorContext } from '../editorContext'

/** Puts media into an open slot of the timeline, or answers why it doesn't fit. */
export function fillOpenSlot(
  { comp, showToast }: Pick<EditorContext, 'comp' | 'showToast'>,
  clipId: string,
  media: MediaItem,
): string | null {
  const filled = comp.fillSlotClip(clipId, media)
  if (!filled.ok) return filled.reason
  const left = comp.openSlots.length
  showToast(left === 0 ? '🎉 All slots filled' : `Filled — ${countText(left, 'slot')} to go`)
  return null
}
