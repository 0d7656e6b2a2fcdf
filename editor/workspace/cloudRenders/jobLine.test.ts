/*
 * Checks the line shown for a render in each kind of status. Each row is laid over a finished job
 * with id "a", so a row's own status wins; position 0 counts as no position, and 61 seconds round
 * up to 2 minutes.
 */
import { expect, test } from 'vitest'
import type { RenderJob } from '../../services/videoEditorRecords'
import { jobLine } from './jobLine'

test.each<[Partial<RenderJob>, string]>([
  [{ status: 'queued', queuePosition: 0 }, 'Waiting'],
  [{ status: 'queued', queuePosition: 3 }, 'Waiting — #3 in line'],
  [{ status: 'launching' }, 'Rendering · 0.0%'],
  [{ status: 'uploading', stage: 'Saving', progress: 96.46 }, 'Saving · 96.5%'],
  [{ status: 'done', outputSeconds: 61 }, 'In your Files · 2 min'],
  [{ status: 'done' }, 'In your Files · 1 min'],
  [{ status: 'failed', errorMessage: '' }, 'Failed'],
  [{ status: 'canceled' }, 'Canceled'],
])('%j reads "%s"', (job, line) => expect(jobLine({ id: 'a', status: 'done', ...job })).toBe(line))
