import { playableUrl } from './mediaAddress'

/** Changes with a file of this device; null of other media, and of what isn't there. */
export async function mediaVersion(url: string): Promise<string | null> {
  if (!url.startsWith('tovu-local:')) return null
  const answer = await fetch(playableUrl(url), { method: 'HEAD' }).catch(() => null)
  if (!answer?.ok) return null
  return `${answer.headers.get('content-length')} ${answer.headers.get('last-modified')}`
}
