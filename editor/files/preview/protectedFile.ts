import { isApiUrl } from '../../services/requestHeaders'
import { useSecureMedia } from '../../services/secureMedia'
import type { ReadPart } from './zipEntries'

/** Fetches a file of the workspace as the person who is signed in. */
export function fetchProtected(address: string, request: { signal?: AbortSignal; range?: string } = {}) {
  const { getSecureUrl, getAuthHeaders } = useSecureMedia()
  const url = getSecureUrl(address)
  const headers = {
    ...(isApiUrl(url) && getAuthHeaders()),
    ...(request.range && { range: request.range }),
  }
  return fetch(url, { headers, signal: request.signal })
}

/** Reads parts of a file where it lies. */
export function partReader(address: string, signal: AbortSignal): ReadPart {
  return async (start, length) => {
    const answer = await fetchProtected(address, { signal, range: `bytes=${start}-${start + length - 1}` })
    if (answer.status !== 206) throw new Error(`The file can't be read in parts (${answer.status}).`)
    return new Uint8Array(await answer.arrayBuffer())
  }
}
