/*
 * Turns cloud jobs, this device's render statuses and this window's own films into rows of one
 * shape, so that one list can show them all. The rows are joined in two ways: `mergeRenderRows`
 * swaps out all rows of one kind, and `withFilms` lets a film stand in for the reported row with
 * the same id. Both put the latest start first.
 */
import type { LocalRenderStatus } from '../../../bridge/localRender'
import { clamp } from '../../model/numbers'
import type { RenderJob } from '../../services/videoEditorRecords'
import { isActive } from '../../workspace/cloudRenders/jobLine'
import { videoOf, type FilmExport } from './renderState'
import type { RenderTarget } from './renderTarget'

/**
 * `kind` tells the two sorts of row apart, and with it the type of `result`.
 */
interface RowOf<Kind extends RenderTarget, Result> {
  id: string
  kind: Kind
  name: string
  status: 'running' | 'done'
  /** 0 to 100. */
  progress: number
  stage: string
  startedAt: number
  /** The user paused it. */
  paused?: boolean
  /** Of a finished render. */
  result?: Result
  /** Of a render that this window knows by itself. */
  film?: FilmExport
}

export type LocalRenderRow = RowOf<'local', Extract<LocalRenderStatus, { kind: 'done' }>['result']>
export type CloudRenderRow = RowOf<'cloud', Pick<RenderJob, 'orgFileId' | 'streamPath' | 'variants'>>

/** A render that the user may want to come back to. */
export type RenderQueueRow = LocalRenderRow | CloudRenderRow

/** Those that run, and those that are finished and were not looked at. */
export function cloudJobQueueRows(jobs: readonly RenderJob[]): CloudRenderRow[] {
  return jobs.flatMap((job): CloudRenderRow[] => {
    // A missing or unreadable date parses to NaN, and the job then counts as started just now.
    const common = {
      id: job.id,
      kind: 'cloud' as const,
      name: job.projectName || 'Your video',
      startedAt: Date.parse(job.createdAt ?? '') || Date.now(),
    }
    if (job.status === 'done') {
      const { orgFileId, streamPath, variants } = job
      if (job.acknowledgedAt || !orgFileId) return []
      const result = { orgFileId, streamPath, variants: variants ?? [] }
      return [{ ...common, status: 'done', progress: 100, stage: 'Finished', result }]
    }
    if (!isActive(job)) return []
    // `Number` accepts progress sent as text, and `|| 0` catches the NaN of a missing value, which
    // `clamp` is not left to deal with.
    const progress = clamp(Number(job.progress) || 0, 0, 100)
    return [{ ...common, status: 'running', progress, stage: stageOf(job) }]
  })
}

function stageOf({ status, queuePosition, stage }: RenderJob): string {
  // A queued job shows its place in line even if it has a stage.
  return status === 'queued' ? waitingText(queuePosition) : stage || 'Rendering in Tovu Cloud'
}

export const waitingText = (queuePosition: RenderJob['queuePosition']) =>
  queuePosition ? `Waiting in line — #${queuePosition}` : 'Waiting in line'

export const localJobQueueRows = (status: LocalRenderStatus | null | undefined): LocalRenderRow[] =>
  status ? [status, ...(status.others ?? [])].map(localRow) : []

function localRow(status: LocalRenderStatus): LocalRenderRow {
  const { id, outputName: name, startedAt } = status
  const common = { id, name, startedAt, kind: 'local' as const }
  if (status.kind === 'done') {
    // A copy, so that filling in the missing `variants` leaves the status as it was reported.
    const result = { ...status.result, variants: status.result.variants ?? [] }
    return { ...common, status: 'done', progress: 100, stage: 'Finished', result }
  }
  const { percent: progress, stage, paused } = status
  return { ...common, status: 'running', progress, stage, paused }
}

/** Null when nobody needs to come back to it. */
function filmRow(film: FilmExport): RenderQueueRow | null {
  const { phase, renderId, where, startedAt } = film
  const video = videoOf(film)
  if (phase.is === 'stopped' || video?.isDelivered) return null
  // Until the renderer has named the film, its start time makes the id; the row's id therefore
  // changes once `renderId` is set.
  const id = renderId ?? `new-${startedAt}`
  const common = { id, kind: where, name: film.title || 'Your video', startedAt, film }
  // Also holds while the video is being sent on. There is no `result` here, since the row carries
  // the film and the film has the video.
  if (video) return { ...common, status: 'done', progress: 100, stage: 'Finished' }
  // Only “preparing” and “running” get this far, and the former has no progress or pause of its
  // own.
  const { progress, pause } = phase.is === 'running' ? phase : { progress: 0, pause: null }
  const stage = 'stage' in phase ? phase.stage : ''
  return { ...common, status: 'running', progress, stage, paused: pause !== null }
}

/** What the renderers report, with this window's own films as it knows them; the latest first. */
export function withFilms(rows: readonly RenderQueueRow[], films: readonly FilmExport[]): RenderQueueRow[] {
  // Matched by id, so a film without a `renderId` replaces no reported row.
  const others = rows.filter(({ id }) => !films.some(({ renderId }) => renderId === id))
  return latestFirst([...others, ...films.map(filmRow).filter(row => row !== null)])
}

/**
 * Sorts in place, so it must be given a fresh array, as both callers do.
 */
const latestFirst = (rows: RenderQueueRow[]) => rows.sort((a, b) => b.startedAt - a.startedAt)

/** The new rows in place of the old ones of their kind, the latest render first. */
export function mergeRenderRows(
  rows: readonly RenderQueueRow[],
  newRows: readonly RenderQueueRow[],
  kind: RenderTarget,
): RenderQueueRow[] {
  return latestFirst([...rows.filter(row => row.kind !== kind), ...newRows])
}

/**
 * An empty list gives 0 rather than -1.
 */
export const clampRowIndex = (index: number, count: number) => clamp(index, 0, Math.max(0, count - 1))

/**
 * A paused render has the status “running” too, so it keeps the short delay of 5 seconds.
 */
export const renderListPollDelay = (rows: readonly RenderQueueRow[]) =>
  rows.some(({ status }) => status === 'running') ? 5_000 : 30_000
