import type { EditorClip, EditorComposition } from './types'

/** Why a composition can't be rendered yet, tested on the clips of the layers that are shown. */
export const EXPORT_BLOCKERS: readonly { reason: string; test: (clip: EditorClip) => boolean }[] = [
  {
    reason: 'AI clips that have not been generated yet',
    test: clip => clip.sourceType.startsWith('ai-') && !clip.orgFileId && !clip.srcUrl,
  },
  { reason: 'Clips whose source is missing', test: clip => clip.unresolved !== undefined },
]

/** Footage on this device is out of the cloud renderer's reach. */
export function usesDeviceFootage(composition: Pick<EditorComposition, 'clips'>): boolean {
  return composition.clips.some(
    ({ orgFileId, srcUrl }) => orgFileId?.startsWith('local:') || srcUrl?.startsWith('tovu-local:'),
  )
}
