import { isAudioMime, isImageMime } from '../../model/media'
import { pictureAspects } from '../../model/pictureAspects'
import type { EditorClip } from '../../model/types'
import { inTime } from '../../services/inTime'
import { playableUrl } from '../../services/mediaAddress'
import { lookIntoMedia } from '../../services/mediaLook'
import { pictureSize } from '../../services/pictureSize'
import { probeMediaMetadata } from './probeMediaMetadata'

const PATIENCE_MS = 10_000

/** Width by height of a clip's picture; undefined when nobody can tell. */
export async function pictureAspect({ srcUrl, mimeType }: EditorClip): Promise<number | undefined> {
  if (!srcUrl || isAudioMime(mimeType)) return undefined
  if (!pictureAspects.has(srcUrl)) {
    const { width = 0, height = 0 } = (await sizeOf(srcUrl, mimeType)) ?? {}
    if (width && height) pictureAspects.set(srcUrl, width / height)
  }
  return pictureAspects.get(srcUrl)
}

async function sizeOf(srcUrl: string, mimeType?: string) {
  if (isImageMime(mimeType)) return inTime(pictureSize(playableUrl(srcUrl)), PATIENCE_MS)
  const film = await probeMediaMetadata(srcUrl, mimeType)
  // This page can't show every film, which is exported all the same.
  return film?.width ? film : (await lookIntoMedia(srcUrl, 0))?.picture
}
