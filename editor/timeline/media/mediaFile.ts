/*
 * Opens a media address for reading by byte range. Addresses that start with tovu-local: are asked
 * for with HTTP range requests; others are fetched as one blob and sliced. Both ways end in
 * bytesOf.
 */
import { playableUrl } from '../../services/mediaAddress'
import { fetchMediaBlob } from './mediaFetch'

/** A media file that is read in pieces. */
export interface MediaFile {
  size: number
  read(from: number, to: number): Promise<Uint8Array<ArrayBuffer>>
}

export async function openMediaFile(url: string): Promise<MediaFile | null> {
  if (!url.startsWith('tovu-local:')) {
    const blob = await fetchMediaBlob(url)
    return blob && { size: blob.size, read: async (from, to) => bytesOf(blob.slice(from, to)) }
  }
  const address = playableUrl(url)
  // The end is exclusive here but inclusive in a Range header: 0 and 1 ask for bytes=0-0.
  const range = (from: number, to: number) =>
    fetch(address, { headers: { Range: `bytes=${from}-${to - 1}` } })
  const first = await range(0, 1)
  // From "bytes 0-0/5000" this takes 5000; a missing header gives NaN, which fails the check
  // below.
  const size = Number(first.headers.get('content-range')?.split('/')[1])
  if (first.status !== 206 || !(size > 0)) {
    await first.body?.cancel()
    return null
  }
  return {
    size,
    read: async (from, to) => bytesOf(await range(from, Math.min(to, size))),
  }
}

async function bytesOf(source: Blob | Response): Promise<Uint8Array<ArrayBuffer>> {
  if (source instanceof Response && !source.ok) throw new Error('The file is gone.') // its drive, for example
  return new Uint8Array(await source.arrayBuffer())
}
