import type { EditorClip, EditorComposition } from './types'

const isUnfinished = ({ sourceType, orgFileId, srcUrl }: EditorClip) =>
  sourceType.startsWith('ai-') && !orgFileId && !srcUrl

/** Why a composition can't be rendered yet, tested on the clips of the layers that are shown. */
export const EXPORT_BLOCKERS: readonly { reason: string; test: (clip: EditorClip) => boolean }[] = [
  {
    reason: 'AI clips that have not been generated yet',
    test: isUnfinished,
  },
  { reason: 'Clips whose source is missing', test: clip => clip.unresolved !== undefined },
]

/** AI blocks that were never generated leave a gap in the film; one of nothing else stays as it is, and is refused. */
export function withoutUnfinished(composition: EditorComposition): EditorComposition {
  const clips = composition.clips.filter(clip => !isUnfinished(clip))
  return clips.length > 0 ? { ...composition, clips } : composition
}

/** Tells of the blocks that a film is made without; empty when it has them all. */
export function leftOutText(composition: EditorComposition): string {
  const count = composition.clips.length - withoutUnfinished(composition).clips.length
  if (count === 0) return ''
  return count === 1
    ? 'An AI block has not been generated yet and will not appear in the video.'
    : `${count} AI blocks have not been generated yet and will not appear in the video.`
}

/** Footage on this device is out of the cloud renderer's reach. */
export function usesDeviceFootage(composition: Pick<EditorComposition, 'clips'>): boolean {
  return composition.clips.some(
    ({ orgFileId, srcUrl }) => orgFileId?.startsWith('local:') || srcUrl?.startsWith('tovu-local:'),
  )
}
