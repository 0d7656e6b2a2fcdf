import type { MediaItem } from '../../model/types'
import type { StartFromRequest } from '../../home/useFileDrop'
import { useSharedState } from '../../services/sharedState'

/** What the next new video begins with, and what its setup dialog suggests. */
export function useSetupStart() {
  return {
    seed: useSharedState<MediaItem[]>('tovu-ve-setup-seed', () => []),
    prefill: useSharedState<StartFromRequest['prefill'] | null>('tovu-ve-setup-prefill', () => null),
  }
}
