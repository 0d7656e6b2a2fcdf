/*
 * Turns a finished cloud job into the record that the export works with, asking for the film and
 * its file entry side by side.
 */
import { FilesApi } from '../../services/filesApi'
import type { RenderJob } from '../../services/videoEditorRecords'
import type { RenderedVideo } from '../export/renderState'
import { fetchRender } from './fetchRender'

type FinishedJob = Pick<RenderJob, 'streamPath' | 'variants'> & { orgFileId: string }

/** A finished cloud render as the export shows and delivers it. */
export async function renderedInCloud(
  orgId: string,
  { orgFileId, streamPath, variants }: FinishedJob,
): Promise<RenderedVideo> {
  // A film that can't be fetched leaves `generatedUrl` null, and an answer without a file entry
  // gives a size of 0; the record is made either way.
  const [generatedUrl, { data }] = await Promise.all([
    fetchRender(streamPath),
    FilesApi.get(orgId, orgFileId),
  ])
  return {
    where: 'cloud',
    generatedUrl,
    streamPath: streamPath ?? null,
    generatedSizeBytes: data?.file?.fileSize ?? 0,
    extension: 'mp4',
    localVariants: [],
    fileId: orgFileId,
    cloudVariants: variants ?? [],
    missingVariants: [],
    isDelivered: false,
    savedRenderId: null,
    madeAtMs: Date.now(),
  }
}
