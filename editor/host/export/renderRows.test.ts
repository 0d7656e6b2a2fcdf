/*
 * Checks how cloud jobs and local statuses become rows of one list, which jobs are left out, and
 * how a fresh set of one kind replaces the old one while the other kind stays.
 */
import { expect, test } from 'vitest'
import type { RenderJob } from '../../services/videoEditorRecords'
import { cloudJobQueueRows, localJobQueueRows, mergeRenderRows, type LocalRenderRow } from './renderRows'

const job = (values: Partial<RenderJob>): RenderJob => ({
  id: 'j',
  status: 'rendering',
  createdAt: '2026-01-02T03:04:05Z',
  ...values,
})

// Progress may arrive as text and comes out as a number; 140 is cut to 100.
test.each([
  { jobValues: { progress: '37.5' as never }, row: { progress: 37.5, stage: 'Rendering in Tovu Cloud' } },
  { jobValues: { progress: 140, stage: 'Joining' }, row: { progress: 100, stage: 'Joining' } },
  { jobValues: { status: 'queued', queuePosition: 3 }, row: { progress: 0, stage: 'Waiting in line — #3' } },
  {
    jobValues: { status: 'done', orgFileId: 'f' },
    row: { status: 'done', progress: 100, name: 'Your video' },
  },
] as const)('a cloud job with $jobValues is listed', ({ jobValues, row }) => {
  expect(cloudJobQueueRows([job(jobValues)])).toEqual([expect.objectContaining(row)])
})

test('jobs that nobody needs to come back to are not listed', () => {
  const jobs = [
    job({ status: 'failed' }),
    job({ status: 'canceled' }),
    job({ status: 'done' }), // without a file
    job({ status: 'done', orgFileId: 'f', acknowledgedAt: '2026-01-02' }),
  ]
  expect(cloudJobQueueRows(jobs)).toEqual([])
})

test('all films are listed that were made here and not taken', () => {
  const film = (id: string) => {
    const times = { startedAt: 1, durationMs: 1000 }
    return { kind: 'done' as const, id, outputName: id, ...times, result: { path: id, sizeBytes: 1 } }
  }
  // The status itself comes first and its `others` follow, with no sorting at this step.
  const rows = localJobQueueRows({ ...film('new'), others: [film('old')] })
  expect(rows.map(({ name, status }) => [name, status])).toEqual([
    ['new', 'done'],
    ['old', 'done'],
  ])
})

test('new rows replace those of their kind, the latest first', () => {
  // Holds just what merging and the check below read; the cast stands in for the other fields.
  const local = (id: string, startedAt: number) => ({ id, kind: 'local', startedAt }) as LocalRenderRow
  const [cloud] = cloudJobQueueRows([job({ id: 'cloud' })])
  // The cloud job's date in 2026 is far more than 2 ms after 1970, so it leads; “old” goes because
  // it is local.
  const rows = mergeRenderRows([local('old', 1), ...(cloud ? [cloud] : [])], [local('new', 2)], 'local')
  expect(rows.map(({ id }) => id)).toEqual(['cloud', 'new'])
})
