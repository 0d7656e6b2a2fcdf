/*
 * Walks the clips in order and finds an address for those that play a file of the workspace on an
 * enabled track. Music and HEIC pictures go through paths of the API, with whatever headers it
 * asks for; other files get the download address that the files service returns. Requests for
 * these follow one another, as the loop awaits them.
 */
import type { EditorComposition } from '../../model/types'
import { musicStreamPath } from '../../services/contentApi'
import { isHeicMime } from '../../services/fileKinds'
import { FilesApi, jpegPath } from '../../services/filesApi'
import { apiUrl, authHeadersFor } from '../../services/requestHeaders'
import type { SourceAddress } from '../plan/planOptions'

/**
 * Where the shell fetches the media of a render, by clip id. Media on this device have no entry: the shell knows
 * their own addresses.
 */
export async function renderSourceUrls(
  { tracks, clips }: Pick<EditorComposition, 'tracks' | 'clips'>,
  orgId: string,
): Promise<Record<string, SourceAddress>> {
  // Keeps the promise by file id, so a file cut into ten clips is asked for once.
  const downloads = new Map<string, Promise<string | undefined>>()
  const downloadUrl = (fileId: string) => {
    const asked = downloads.get(fileId) ?? FilesApi.get(orgId, fileId).then(({ data }) => data?.downloadUrl)
    downloads.set(fileId, asked)
    return asked
  }
  const fromApi = async (path: string): Promise<SourceAddress> => {
    const url = apiUrl(path)
    const headers = await authHeadersFor(url)
    return Object.keys(headers).length > 0 ? { url, headers } : { url }
  }

  const addresses: Record<string, SourceAddress> = {}
  for (const { id, trackId, sourceType, srcUrl, orgFileId, mimeType } of clips) {
    const track = tracks.find(candidate => candidate.id === trackId)
    if (!track || track.disabled || sourceType !== 'file' || /^tovu-local:/i.test(srcUrl ?? '')) continue
    if (!orgFileId || orgFileId.startsWith('local:')) continue
    if (orgFileId.startsWith('music:')) {
      addresses[id] = await fromApi(musicStreamPath(orgId, orgFileId.slice('music:'.length)))
    } else if (isHeicMime(mimeType)) {
      addresses[id] = await fromApi(jpegPath(orgId, orgFileId))
    } else {
      const url = await downloadUrl(orgFileId)
      // A file without a download address is left out silently; the render goes on to the plan
      // without it.
      if (url) addresses[id] = { url }
    }
  }
  return addresses
}
