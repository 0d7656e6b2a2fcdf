import type { RenderJob } from '../../services/videoEditorRecords'

const ACTIVE = ['queued', 'launching', 'preparing', 'rendering', 'uploading']

/** Whether the cloud still works on it. */
export const isActive = ({ status }: Pick<RenderJob, 'status'>) => ACTIVE.includes(status)

/** What a render is about at the moment, in one line. */
export function jobLine(job: RenderJob): string {
  if (job.status === 'queued')
    return job.queuePosition ? `Waiting — #${job.queuePosition} in line` : 'Waiting'
  if (isActive(job)) return `${job.stage || 'Rendering'} · ${(Number(job.progress) || 0).toFixed(1)}%`
  if (job.status === 'done') {
    return `In your Files · ${Math.max(1, Math.ceil((Number(job.outputSeconds) || 0) / 60))} min`
  }
  return job.status === 'failed' ? job.errorMessage || 'Failed' : 'Canceled'
}
