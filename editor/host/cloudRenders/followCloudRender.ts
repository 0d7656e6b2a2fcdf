/*
 * Polls one cloud render and answers how it ended. Each pass asks for the job, returns on a final
 * status, or else reports the progress and pauses. When no usable answer comes, the pauses grow
 * until the render is given up as lost.
 */
import { pause } from '../../services/pause'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { RenderJob } from '../../services/videoEditorRecords'
import { waitingText } from '../export/renderRows'

export type FinishedJob = RenderJob & { orgFileId: string }

type CloudRenderEnd =
  | { end: 'done'; job: FinishedJob }
  | { end: 'failed'; message: string | null }
  | { end: 'cancelled' }
  /** The cloud has not answered for half an hour. */
  | { end: 'lost' }
  /** Nobody looks at it here any more. */
  | { end: 'left' }

interface Follower {
  /** False ends the following. */
  isWanted: () => boolean
  onProgress?: (percent: number, stage: string | null) => void
}

const POLL_MS = 2500
const LOST_MS = 4000
const LONGEST_WAIT = 6
const MOST_LOST = 60

/** Watches a cloud render until it ends. Never rejects. */
export async function followCloudRender(
  orgId: string,
  jobId: string,
  { isWanted, onProgress = () => {} }: Follower,
): Promise<CloudRenderEnd> {
  let lost = 0
  while (isWanted()) {
    const { data: job } = await VideoEditorApi.getRenderJob(orgId, jobId)
    // The render may have been left while the request ran; its answer must then report nothing.
    if (!isWanted()) break
    if (!job?.status) {
      // Counts misses in a row, as an answer resets it. The pauses are 4, 8, 12, 16 and 20
      // seconds, then 24 each time; the 61st miss ends it, after 23 minutes of pauses plus the
      // requests.
      if (++lost > MOST_LOST) return { end: 'lost' }
      await pause(LOST_MS * Math.min(lost, LONGEST_WAIT))
      continue
    }
    lost = 0
    const { orgFileId } = job
    // `done` without a file id is no end yet, and is asked about again.
    if (job.status === 'done' && orgFileId) return { end: 'done', job: { ...job, orgFileId } }
    if (job.status === 'failed') return { end: 'failed', message: job.errorMessage || null }
    if (job.status === 'canceled') return { end: 'cancelled' }
    onProgress(...progressOf(job))
    await pause(POLL_MS)
  }
  return { end: 'left' }
}

function progressOf({ status, queuePosition, progress, stage }: RenderJob): [number, string | null] {
  if (status === 'queued') return [1, waitingText(queuePosition)]
  if (status === 'launching') return [2, 'Starting a render machine']
  return [Number(progress) || 0, stage || null]
}
