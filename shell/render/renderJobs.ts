import { existsSync, rmSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  LocalRenderStatus,
  PendingRender,
  RenderAcknowledgement,
  RenderResult,
} from '../../bridge/localRender'
import { messageOf } from '../calls'
import { isDiskFull } from '../dataFolder'
import {
  Abandoned,
  ActiveRender,
  Cancelled,
  renderTimings,
  workingStage,
  type RenderSink,
} from './activeRender'
import type { RenderDeps } from './deps'
import { executeManifest } from './executeManifest'
import type { FfmpegFinder } from './ffmpegFinder'
import {
  deleteJob,
  deleteUnfinishedBeginnings,
  listManifests,
  persist,
  type JobOnDisk,
  type RenderJobManifest,
} from './manifest'
import { StepFailure } from './runFf'
import { storePictures, type RequestHeaders } from './sources'
import { validatePlan } from './validatePlan'

const dayMs = 24 * 3_600_000
const busy = 'a render is already in progress'

/** Renders plans, one at a time. Each is a folder on disk, from which a render that was cut short can go on. */
export class RenderJobs {
  readonly #deps: Pick<RenderDeps, 'rendersDir' | 'pathForGrant' | 'keepAwake'>
  readonly #finder: FfmpegFinder
  readonly #timings: typeof renderTimings
  #active: ActiveRender | null = null
  /** A plan is being written to disk and will be the next active job. */
  #starting = false
  /** Folders whose videos the person has elsewhere and may still look at. */
  readonly #saved = new Set<string>()

  constructor(
    deps: Pick<RenderDeps, 'rendersDir' | 'pathForGrant' | 'keepAwake'>,
    finder: FfmpegFinder,
    timings = renderTimings,
  ) {
    this.#deps = deps
    this.#finder = finder
    this.#timings = timings
  }

  /** Answers null when the job was cancelled. */
  async runLocalRenderPlan(raw: unknown, onEvent?: RenderSink): Promise<RenderResult | null> {
    const plan = validatePlan(raw)
    if (this.#active || this.#starting) throw new Error(busy)
    this.#starting = true
    const createdAt = Date.now()
    const id = `r${createdAt.toString(36)}`
    const dir = join(this.#deps.rendersDir, id)
    const headers = plan.sources.map(source => ('headers' in source ? source.headers : undefined))
    try {
      await mkdir(dir, { recursive: true })
      const manifest: RenderJobManifest = {
        version: 2,
        id,
        createdAt,
        state: 'running',
        percent: 0,
        plan,
        sourcePaths: await storePictures(plan, dir),
        chunksDone: plan.chunks.map(() => false),
        audioDone: !plan.audio,
      }
      await persist(dir, manifest)
      this.#starting = false
      return await this.runManifest(dir, manifest, onEvent, headers)
    } catch (error) {
      if (!this.#starting) throw error
      await deleteJob(dir)
      throw isDiskFull(error) ? new Error('The disk is full. Free some space, then export again.') : error
    } finally {
      this.#starting = false
    }
  }

  async runManifest(
    dir: string,
    manifest: RenderJobManifest,
    onEvent?: RenderSink,
    headers: readonly RequestHeaders[] = [],
  ): Promise<RenderResult | null> {
    if (this.#active || this.#starting) throw new Error(busy)
    const job = new ActiveRender(dir, manifest, this.#timings)
    this.#active = job
    if (onEvent) job.sinks.add(onEvent)
    const sleepAgain = this.#deps.keepAwake()
    job.ended = this.#execute(job, headers).finally(() => {
      sleepAgain()
      this.#active = null
    })
    return job.ended
  }

  async #execute(job: ActiveRender, headers: readonly RequestHeaders[]): Promise<RenderResult | null> {
    try {
      return await executeManifest(job, headers, {
        finder: this.#finder,
        pathForGrant: this.#deps.pathForGrant,
      })
    } catch (error) {
      if (error instanceof Abandoned) throw error // the folder stays as it is, for the next start
      if (error instanceof Cancelled) {
        await deleteJob(job.dir)
        return null
      }
      job.manifest.state = 'failed'
      await job.save().catch(() => {})
      const code = error instanceof StepFailure ? error.failure.code : 'ffmpeg-failed'
      job.emit({ type: 'failed', code, detail: messageOf(error) })
      throw error
    }
  }

  /** Follows the active job to its end; undefined when there is none. */
  attachLocalRender(onEvent?: RenderSink): Promise<RenderResult | null> | undefined {
    if (onEvent) this.#active?.follow(onEvent)
    return this.#active?.ended
  }

  async localRenderStatus(): Promise<LocalRenderStatus | null> {
    if (this.#active) {
      const { manifest, userPaused } = this.#active
      const { percent, stage = workingStage } = manifest
      return { kind: 'running', ...outline(manifest), percent, stage, paused: userPaused }
    }
    for (const { manifest } of await listManifests(this.#deps.rendersDir)) {
      const { state, result, acknowledged } = manifest
      if (state === 'done' && result && !acknowledged && existsSync(result.path))
        return { kind: 'done', ...outline(manifest), result }
    }
    return null
  }

  /** The newest render that was cut short. */
  async pendingLocalRenderPlan(): Promise<PendingRender | null> {
    const job = await this.#newestPending()
    if (!job || this.#active) return null
    const { outputName, startedAt, durationMs } = outline(job.manifest)
    return { outputName, startedAt, durationMs, percent: job.manifest.percent }
  }

  async resumePendingLocalRenderPlan(onEvent?: RenderSink): Promise<RenderResult | null> {
    if (this.#active) throw new Error(busy)
    const job = await this.#newestPending()
    if (!job) throw new Error('no interrupted render to resume')
    const { dir, manifest } = job
    manifest.state = 'running'
    if (manifest.outPath && !existsSync(manifest.outPath)) delete manifest.outPath
    return this.runManifest(dir, manifest, onEvent)
  }

  async discardPendingLocalRenderPlan(): Promise<void> {
    for (const { dir } of await this.#pending()) await deleteJob(dir)
  }

  async acknowledgeLocalRender(id: string, what: RenderAcknowledgement = 'dismissed'): Promise<void> {
    for (const { dir, manifest } of await listManifests(this.#deps.rendersDir)) {
      if (manifest.id !== id || dir === this.#active?.dir) continue
      if (what === 'dismissed' && manifest.saved) {
        this.#saved.delete(dir)
        await deleteJob(dir)
        continue
      }
      manifest.acknowledged = true
      if (what === 'saved') {
        manifest.saved = true
        this.#saved.add(dir)
      }
      await persist(dir, manifest).catch(() => {})
    }
  }

  /**
   * Deletes, at the start, what the last run left: videos that were saved elsewhere, after a day other jobs that
   * nobody will ask for, after a week all.
   */
  async sweepOldRenders(): Promise<void> {
    if (!this.#starting) await deleteUnfinishedBeginnings(this.#deps.rendersDir)
    for (const { dir, manifest } of await listManifests(this.#deps.rendersDir)) {
      if (dir === this.#active?.dir) continue
      const { state, acknowledged, saved, result, createdAt } = manifest
      const collected =
        state === 'failed' || state === 'cancelled' || (state === 'done' && (acknowledged || !result))
      if (saved || Date.now() - createdAt > (collected ? 1 : 7) * dayMs) await deleteJob(dir)
    }
  }

  pauseLocalRenderPlan(): void {
    this.#active?.pause()
  }

  resumeLocalRenderPlan(): void {
    this.#active?.resume()
  }

  cancelLocalRenderPlan(): void {
    this.#active?.stop(new Cancelled())
  }

  /** Ends the work at once, at quit; the next start offers to go on with it. Saved videos go. */
  abandonForQuit(): void {
    for (const dir of this.#saved) rmSync(dir, { recursive: true, force: true })
    this.#active?.stop(new Abandoned(), 'SIGKILL')
  }

  async #pending(): Promise<JobOnDisk[]> {
    const jobs = await listManifests(this.#deps.rendersDir)
    return jobs.filter(
      ({ dir, manifest }) => ['running', 'paused'].includes(manifest.state) && dir !== this.#active?.dir,
    )
  }

  async #newestPending(): Promise<JobOnDisk | undefined> {
    return (await this.#pending())[0]
  }
}

const outline = ({ id, createdAt, plan }: RenderJobManifest) => ({
  id,
  outputName: plan.outputName,
  startedAt: createdAt,
  durationMs: plan.durationMs,
})
