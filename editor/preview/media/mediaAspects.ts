import { pictureAspects } from '../../model/pictureAspects'
import { playableUrl } from '../../services/mediaAddress'

const UNKNOWN = 16 / 9

/** What a preview learns of the media that it shows. */
export function createMediaAspects() {
  const unreadable = new Set<string>()
  return {
    of: (srcUrl: string | undefined) => (srcUrl && pictureAspects.get(srcUrl)) || UNKNOWN,
    /** Whether a picture turned out to be none that this browser knows. */
    isUnreadable: (srcUrl: string | undefined) => srcUrl !== undefined && unreadable.has(srcUrl),
    /** A browser fails alike with a file that it doesn't know and with one that isn't there. */
    async noteFailure(srcUrl: string): Promise<void> {
      const answer = await fetch(playableUrl(srcUrl), { headers: { range: 'bytes=0-0' } }).catch(() => null)
      void answer?.body?.cancel()
      if (answer?.ok) unreadable.add(srcUrl)
    },
    learn(srcUrl: string | undefined, width: number, height: number) {
      if (!srcUrl || !(width > 0 && height > 0)) return
      pictureAspects.set(srcUrl, width / height)
      unreadable.delete(srcUrl)
    },
  }
}
export type MediaAspects = ReturnType<typeof createMediaAspects>
