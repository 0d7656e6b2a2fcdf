import { playableUrl } from '../../services/mediaAddress'

const blobs = new Map<string, Promise<Blob | null>>()
const objectUrls = new Map<string, Promise<string | null>>()

/** A source's media, fetched once for as long as the editor is open; null when it can't be had. */
export function fetchMediaBlob(url: string): Promise<Blob | null> {
  const address = playableUrl(url)
  return remembered(blobs, address, async () => {
    const answer = await fetch(address)
    return answer.ok ? answer.blob() : null
  })
}

export async function fetchMediaBytes(url: string): Promise<ArrayBuffer | null> {
  return (await fetchMediaBlob(url))?.arrayBuffer() ?? null
}

/** An address that a picture or video element can load and a canvas can read, or null. */
export function mediaObjectUrl(url: string): Promise<string | null> {
  // These are read piece by piece, so a long film never comes into memory.
  if (/^(blob|tovu-local):/.test(url)) return Promise.resolve(playableUrl(url))
  return remembered(objectUrls, url, async () => {
    const blob = await fetchMediaBlob(url)
    return blob && URL.createObjectURL(blob)
  })
}

export function clearMediaFetchCache(): void {
  for (const made of objectUrls.values()) void made.then(url => url && URL.revokeObjectURL(url))
  objectUrls.clear()
  blobs.clear()
}

/** Failures are remembered too: what can't be had is not asked for again with every clip. */
function remembered<T>(
  cache: Map<string, Promise<T | null>>,
  url: string,
  ask: () => Promise<T | null>,
): Promise<T | null> {
  let answer = cache.get(url)
  if (!answer) {
    answer = ask().catch(() => null)
    cache.set(url, answer)
  }
  return answer
}
