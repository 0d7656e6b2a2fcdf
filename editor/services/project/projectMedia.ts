import type { EditorComposition } from '../../model/types'
import { beginBackgroundWork } from '../backgroundWork'
import { musicStreamPath } from '../contentApi'
import { useEditorMedia } from '../editorMedia'
import { FilesApi } from '../filesApi'
import type { ProjectMedia } from '../videoEditorRecords'

export type MediaUrls = Record<string, string>

/** Playable addresses of the files that the cloud lists for a project. Those it can't give are absent. */
export async function resolveListedMedia(
  orgId: string,
  media: ProjectMedia[],
  onDone: (done: number) => void,
): Promise<MediaUrls> {
  const urls: MediaUrls = {}
  let done = 0
  await Promise.all(
    media.map(async item => {
      const endWork = beginBackgroundWork()
      const url = await urlOf(orgId, item).catch(() => null)
      if (url) urls[item.orgFileId] = url
      endWork()
      onDone(++done)
    }),
  )
  return urls
}

/**
 * Playable addresses of what a composition uses and the cloud did not list: music, media that was uploaded
 * after the last save, and files that only this device's copy of the project knows.
 */
export async function resolveUnlistedMedia(
  orgId: string,
  composition: EditorComposition,
  isListed: (mediaId: string) => boolean,
  realIdFor: (mediaId: string) => string | undefined,
): Promise<MediaUrls> {
  const holders = [...(composition.clips ?? []), ...(composition.shelf ?? [])]
  const ids = new Set(
    holders.flatMap(({ orgFileId }) => (orgFileId && !isListed(orgFileId) ? [orgFileId] : [])),
  )
  const found = await Promise.all(
    [...ids].map(async id => [id, await unlistedUrl(orgId, id, realIdFor).catch(() => null)] as const),
  )
  return Object.fromEntries(found.filter((pair): pair is [string, string] => pair[1] !== null))
}

async function unlistedUrl(
  orgId: string,
  id: string,
  realIdFor: (mediaId: string) => string | undefined,
): Promise<string | null> {
  const { streamToBlob } = useEditorMedia()
  if (id.startsWith('music:')) return streamToBlob(musicStreamPath(orgId, id.slice('music:'.length)))
  const isPlaceholder = /^(local:|pending-)/.test(id)
  const fileId = isPlaceholder ? realIdFor(id) : id
  if (!fileId) return null
  const { data } = await FilesApi.get(orgId, fileId)
  return data?.file ? urlOf(orgId, { ...data.file, orgFileId: fileId }) : null
}

async function urlOf(orgId: string, media: ProjectMedia): Promise<string | null> {
  const { streamPath, orgFileId, mimeType, missing } = media
  if (!streamPath || missing) return null
  return useEditorMedia().streamToBlob(streamPath, { orgId, fileId: orgFileId, mimeType })
}
