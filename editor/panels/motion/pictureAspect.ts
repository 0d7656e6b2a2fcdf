/*
 * Finds the aspect ratio of a clip's picture, measuring images directly and probing other media
 * for metadata.
 */
import { isImageMime } from '../../model/media'
import type { EditorClip } from '../../model/types'
import { probeMediaMetadata } from '../../render/capture/probeMediaMetadata'
import { playableUrl } from '../../services/mediaAddress'
import { pictureSize } from '../../services/pictureSize'

/** Width by height of a clip's picture; undefined when this page can't tell. */
export async function pictureAspect({ srcUrl, mimeType }: EditorClip): Promise<number | undefined> {
  if (!srcUrl) return undefined
  const { width = 0, height = 0 } = isImageMime(mimeType)
    ? await pictureSize(playableUrl(srcUrl))
    : ((await probeMediaMetadata(srcUrl, mimeType)) ?? {})
  // A missing or zero side gives undefined, so callers never get NaN or Infinity from a division
  // by zero.
  return width && height ? width / height : undefined
}
