import { once } from 'node:events'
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
import { fetchSignedIn, grantIdsIn, storePictures, type RequestHeaders } from './sources'
import { validatePlan } from './validatePlan'

const dayMs = 24 * 3_600_000
const busy = 'a render is already in progress'

type JobDeps = Pick<RenderDeps, 'rendersDir' | 'person' | 'pathForGrant' | 'keepAwake'>

/**
 * Renders plans, one at a time. Each is a folder on disk, so that one that was cut short, or still waited when the
 * application quit, can go on at the next start. They belong to who ordered them: calls reach only those of the person
 * who is signed in.
 */
export class RenderJobs {
  readonly #deps: JobDeps
  readonly #finder: FfmpegFinder
  readonly #timings: typeof renderTimings
  /** The one that runs, and behind it those that wait. */
  readonly #line: ActiveRender[] = []
  /** Folders whose videos the person has elsewhere and may still look at. */
  readonly #saved = new Set<string>()
  #lastSearch: Promise<JobOnDisk[]> = Promise.resolve([])
  #takingUp: Promise<void> | undefined

  constructor(deps: JobDeps, finder: FfmpegFinder, timings = renderTimings) {
    this.#deps = deps
    this.#finder = finder
    this.#timings = timings
  }

  /** Answers null when the job was cancelled. */
  async runLocalRenderPlan(raw: unknown, onEvent?: RenderSink): Promise<RenderResult | null> {
    const plan = validatePlan(raw)
    if (!plan.id && this.#ahead()) throw new Error(busy)
    const { createdAt: lastInLine = 0 } = this.#line.at(-1)?.manifest ?? {}
    const createdAt = Math.max(Date.now(), lastInLine + 1) // the next start knows the line's order by it
    const id = plan.id ?? `r${createdAt.toString(36)}`
    const dir = join(this.#deps.rendersDir, id)
    if (existsSync(dir)) throw new Error(`there is a render of this id: ${id}`)
    const headers = plan.sources.map(source => ('headers' in source ? source.headers : undefined))
    const manifest: RenderJobManifest = {
      version: 2,
      id,
      person: this.#deps.person() || undefined,
      createdAt,
      state: 'running',
      percent: 0,
      plan,
      sourcePaths: [],
      chunksDone: plan.chunks.map(() => false),
      audioDone: !plan.audio,
    }
    return this.runManifest(dir, manifest, onEvent, headers, () => writeDown(dir, manifest))
  }

  /**
   * Joins the line at once; what there is to prepare is done before the job's turn. So is the search for its files: who
   * signs out takes the grants along, and the film goes on.
   */
  runManifest(
    dir: string,
    manifest: RenderJobManifest,
    onEvent?: RenderSink,
    headers: readonly RequestHeaders[] = [],
    prepare = async () => {},
  ): Promise<RenderResult | null> {
    const job = new ActiveRender(dir, manifest, this.#timings)
    const files = new Map(grantIdsIn(manifest.plan).map(id => [id, this.#deps.pathForGrant(id)] as const))
    if (onEvent) job.sinks.add(onEvent)
    this.#line.push(job)
    job.ended = prepare()
      .then(() => this.#execute(job, headers, id => files.get(id)))
      .finally(() => this.#line.splice(this.#line.indexOf(job), 1))
    return job.ended
  }

  /**
   * Whom a job, or a new one, has to wait for: those of the same person before it, and anybody's that is at work. What
   * somebody else has left paused holds nobody up.
   */
  #ahead(job?: ActiveRender): ActiveRender | undefined {
    const { person = '' } = job?.manifest ?? { person: this.#deps.person() }
    const before = job ? this.#line.slice(0, this.#line.indexOf(job)) : this.#line
    return (
      before.find(({ manifest }) => belongsTo(person, manifest)) ??
      this.#line.find(other => other !== job && other.isWorking)
    )
  }

  async #turnOf(job: ActiveRender): Promise<void> {
    const stopped = once(job.stopped, 'abort')
    for (let first = this.#ahead(job); first && !job.stopped.aborted; first = this.#ahead(job)) {
      const { plan, manifest, sinks, ended } = first
      const isOwn = manifest.person === job.manifest.person
      const isPaused = manifest.state === 'paused'
      job.emit({ type: 'waiting', behind: isOwn ? plan.outputName : '', isPaused })
      let hear: RenderSink = () => {}
      const news = new Promise<void>(done => (hear = ({ type }) => type !== 'progress' && done()))
      sinks.add(hear)
      await Promise.race([ended.catch(() => {}), news, stopped])
      sinks.delete(hear)
    }
    job.throwIfStopped()
    job.hasTurn = true
    job.report(job.manifest.percent, workingStage)
  }

  async #execute(
    job: ActiveRender,
    headers: readonly RequestHeaders[],
    pathForGrant: RenderDeps['pathForGrant'],
  ): Promise<RenderResult | null> {
    let sleepAgain = () => {}
    // One whose turn it is fetches that with all the rest, and tells of it.
    const signedIn = this.#ahead(job) ? fetchSignedIn(job, headers) : null
    try {
      await this.#turnOf(job).finally(() => signedIn)
      sleepAgain = this.#deps.keepAwake()
      return await executeManifest(job, headers, { finder: this.#finder, pathForGrant })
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
    } finally {
      sleepAgain()
    }
  }

  /** Follows the job of this id to its end, or without one that which runs; undefined when there is none. */
  attachLocalRender(onEvent?: RenderSink, id?: string): Promise<RenderResult | null> | undefined {
    const job = this.#jobOf(id)
    if (onEvent) job?.follow(onEvent)
    return job?.ended
  }

  /** What came of the job of this id, if that is still there. */
  async finishedLocalRender(id: string): Promise<RenderResult | undefined> {
    const job = (await this.#kept()).find(({ manifest }) => manifest.id === id)
    return job && filmOf(job.manifest)
  }

  async localRenderStatus(): Promise<LocalRenderStatus | null> {
    const others = (await this.#kept()).flatMap(({ dir, manifest }) => {
      const result = filmOf(manifest)
      if (!result || manifest.acknowledged || this.#isInLine(dir)) return []
      return { kind: 'done' as const, ...outline(manifest), result }
    })
    const running = this.#jobOf()
    const first = running ? statusOf(running) : others.shift()
    return first ? { ...first, ...(others.length > 0 && { others }) } : null
  }

  /** Those that the last run left unfinished. */
  async pendingLocalRenderPlan(): Promise<PendingRender | null> {
    const [first, ...others] = (await this.#pending()).map(({ manifest }) => ({
      ...outline(manifest),
      percent: manifest.percent,
    }))
    if (!first || this.#jobOf()) return null
    return others.length > 0 ? { ...first, others } : first
  }

  async resumePendingLocalRenderPlan(onEvent?: RenderSink, id?: string): Promise<RenderResult | null> {
    if (!id && this.#ahead()) throw new Error(busy)
    // One search after the other, so that jobs join the line in the order in which they are resumed.
    this.#lastSearch = this.#lastSearch.then(() => this.#pending())
    const job = (await this.#lastSearch).find(({ manifest }) => !id || manifest.id === id)
    if (!job || this.#isInLine(job.dir)) throw new Error('no interrupted render to resume')
    const { dir, manifest } = job
    manifest.state = 'running'
    if (manifest.outPath && !existsSync(manifest.outPath)) delete manifest.outPath
    return this.runManifest(dir, manifest, onEvent)
  }

  async discardPendingLocalRenderPlan(): Promise<void> {
    for (const { dir } of await this.#pending()) await deleteJob(dir)
  }

  async acknowledgeLocalRender(id: string, what: RenderAcknowledgement = 'dismissed'): Promise<void> {
    for (const { dir, manifest } of await this.#kept()) {
      if (manifest.id !== id || this.#isInLine(dir)) continue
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
    if (this.#line.length === 0) await deleteUnfinishedBeginnings(this.#deps.rendersDir)
    for (const { dir, manifest } of await listManifests(this.#deps.rendersDir)) {
      if (this.#isInLine(dir)) continue
      const { state, acknowledged, saved, result, createdAt } = manifest
      const collected =
        state === 'failed' || state === 'cancelled' || (state === 'done' && (acknowledged || !result))
      if (saved || Date.now() - createdAt > (collected ? 1 : 7) * dayMs) await deleteJob(dir)
    }
  }

  pauseLocalRenderPlan(): void {
    this.#jobOf()?.pause()
  }

  resumeLocalRenderPlan(): void {
    this.#jobOf()?.resume()
  }

  cancelLocalRenderPlan(id?: string): void {
    this.#jobOf(id)?.stop(new Cancelled())
  }

  /** Their account is gone, and nobody will ask for these any more. */
  async forgetLocalRenders(person: string): Promise<void> {
    const running = this.#line.filter(({ manifest }) => belongsTo(person, manifest))
    for (const job of running) job.stop(new Cancelled())
    await Promise.allSettled(running.map(({ ended }) => ended))
    for (const { dir, manifest } of await listManifests(this.#deps.rendersDir))
      if (belongsTo(person, manifest)) await deleteJob(dir)
  }

  /** Ends all work at once, at quit; the next start offers to go on with it. Saved videos go. */
  abandonForQuit(): void {
    for (const dir of this.#saved) rmSync(dir, { recursive: true, force: true })
    for (const job of this.#line) job.stop(new Abandoned(), 'SIGKILL')
  }

  /** The oldest first: it ran, and the others waited for it. */
  async #pending(): Promise<JobOnDisk[]> {
    const jobs = await this.#kept()
    return jobs
      .filter(({ dir, manifest }) => ['running', 'paused'].includes(manifest.state) && !this.#isInLine(dir))
      .reverse()
  }

  /** The folders of the signed-in person's jobs. */
  async #kept(): Promise<JobOnDisk[]> {
    const person = this.#deps.person()
    if (person) await (this.#takingUp ??= this.#takeUp(person))
    const jobs = await listManifests(this.#deps.rendersDir)
    return jobs.filter(({ manifest }) => belongsTo(person, manifest))
  }

  /** Earlier versions didn't note whose a job is: it goes to who comes first, and to nobody after them. */
  async #takeUp(person: string): Promise<void> {
    for (const { dir, manifest } of await listManifests(this.#deps.rendersDir))
      if (!manifest.person && !this.#isInLine(dir))
        await persist(dir, { ...manifest, person }).catch(() => {})
  }

  /** The signed-in person's job of this id, which may still be waiting; without one, their first. */
  #jobOf(id?: string): ActiveRender | undefined {
    const person = this.#deps.person()
    return this.#line.find(({ manifest }) => belongsTo(person, manifest) && (!id || manifest.id === id))
  }

  #isInLine(dir: string): boolean {
    return this.#line.some(job => job.dir === dir)
  }
}

/** From here on a quit or a crash can't take the job away. */
async function writeDown(dir: string, manifest: RenderJobManifest): Promise<void> {
  try {
    await mkdir(dir, { recursive: true })
    manifest.sourcePaths = await storePictures(manifest.plan, dir)
    await persist(dir, manifest)
  } catch (error) {
    await deleteJob(dir)
    throw isDiskFull(error) ? new Error('The disk is full. Free some space, then export again.') : error
  }
}

const belongsTo = (person: string, manifest: RenderJobManifest) => (manifest.person ?? '') === person

const filmOf = ({ state, result }: RenderJobManifest) =>
  state === 'done' && result && existsSync(result.path) ? result : undefined

function statusOf({ manifest, userPaused }: ActiveRender) {
  const { percent, stage = workingStage } = manifest
  return { kind: 'running' as const, ...outline(manifest), percent, stage, paused: userPaused }
}

const outline = ({ id, createdAt, plan }: RenderJobManifest) => ({
  id,
  outputName: plan.outputName,
  startedAt: createdAt,
  durationMs: plan.durationMs,
})
