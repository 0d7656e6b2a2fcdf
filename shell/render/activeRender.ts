import type { ChildProcess } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type { RenderEvent, RenderNews, RenderPauseCode, RenderResult } from '../../bridge/localRender'
import { persist, type RenderJobManifest } from './manifest'

/** Ends a job at the person's wish. */
export class Cancelled extends Error {
  constructor() {
    super('cancelled')
  }
}

/** Ends a job because the application quits; the next start offers to go on with it. */
export class Abandoned extends Error {
  constructor() {
    super('the application was closed')
  }
}

export type RenderSink = (event: RenderEvent) => void

export interface RenderTimings {
  /** How often a waiting job looks whether it can go on. */
  pollMs: number
  /** FFmpeg is given up when it has said nothing for this long. */
  stallMs: number
  watchMs: number
  /** Before a failed step or download is tried again. */
  retryMs: number
}

export const renderTimings: RenderTimings = {
  pollMs: 4000,
  stallMs: 240_000,
  watchMs: 15_000,
  retryMs: 1000,
}

/** A render that runs or waits for its turn: its progress, its pauses and the processes that work for it. */
export class ActiveRender {
  readonly sinks = new Set<RenderSink>()
  /** Set by whoever runs the job; null when it was cancelled. */
  ended: Promise<RenderResult | null> = Promise.resolve(null)
  userPaused = false
  /** It waits for no other one any more. */
  hasTurn = false

  readonly #children = new Set<ChildProcess>()
  readonly #stop = new AbortController()
  /** Waits under way for space, a file or the network. */
  #waits = 0
  #resumes = 0
  #pause: RenderNews | null = null
  #naps = new AbortController()

  constructor(
    readonly dir: string,
    readonly manifest: RenderJobManifest,
    readonly timings = renderTimings,
  ) {}

  /** Aborts when the job is stopped, for whatever reason. */
  get stopped(): AbortSignal {
    return this.#stop.signal
  }

  get isWorking(): boolean {
    return this.hasTurn && this.manifest.state !== 'paused'
  }

  get plan() {
    return this.manifest.plan
  }

  save(): Promise<void> {
    return persist(this.dir, this.manifest)
  }

  emit(news: RenderNews): void {
    if (news.type === 'progress') this.manifest.stage = news.stage
    for (const sink of this.sinks) this.#tell(sink, news)
  }

  #tell(sink: RenderSink, news: RenderNews) {
    try {
      sink({ id: this.manifest.id, ...news })
    } catch {
      this.sinks.delete(sink)
    }
  }

  /** Progress never falls, so a resumed job goes on from what it had reached. */
  report(percent: number, stage: string, remainingMs?: number): void {
    this.manifest.percent = Math.min(100, Math.max(this.manifest.percent, percent))
    this.emit({ type: 'progress', percent: Math.floor(this.manifest.percent), stage, remainingMs })
  }

  /** Tells a receiver that joins late where the job stands. */
  follow(sink: RenderSink): void {
    const { percent, stage } = this.manifest
    this.sinks.add(sink)
    this.#tell(sink, { type: 'progress', percent: Math.floor(percent), stage: stage ?? workingStage })
    if (this.#pause) this.#tell(sink, this.#pause)
  }

  pause(): void {
    if (this.userPaused || this.stopped.aborted) return
    this.userPaused = true
    for (const child of this.#children) {
      // Where a process can't be held, its step is done again after the pause.
      if (!signal(child, 'SIGSTOP')) signal(child, 'SIGTERM')
    }
    this.#announcePause('user', 'Paused')
  }

  /** Also ends a wait for space, a file or the network: its step is tried again at once. */
  resume(): void {
    if (!this.userPaused && this.#waits === 0) return
    this.userPaused = false
    this.#resumes++
    for (const child of this.#children) signal(child, 'SIGCONT')
    if (this.#waits === 0) this.#announceResume()
    this.#wake()
  }

  /** Ends the job's processes and waits; everything that works for it fails with the first reason given. */
  stop(reason: Error, how: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): void {
    this.#stop.abort(reason) // the first reason stays
    this.userPaused = false
    for (const child of this.#children) {
      signal(child, 'SIGCONT')
      signal(child, how)
      setTimeout(() => signal(child, 'SIGKILL'), 5000).unref()
    }
    this.#wake()
  }

  throwIfStopped(): void {
    this.stopped.throwIfAborted()
  }

  /** Holds the caller while the person has paused the job. */
  async respectUserPause(): Promise<void> {
    while (this.userPaused) await this.nap(this.timings.pollMs)
    this.throwIfStopped()
  }

  /** The child is held, continued and ended together with the job. */
  adopt(child: ChildProcess): void {
    this.#children.add(child)
    child.once('close', () => this.#children.delete(child))
    child.once('error', () => this.#children.delete(child))
  }

  /** Reports the job paused until the test holds or the person asks to go on. A test that fails does not hold. */
  async waitUntil(
    code: RenderPauseCode,
    detail: string,
    needBytes: number | undefined,
    test: () => Promise<boolean>,
  ): Promise<void> {
    const resumesBefore = this.#resumes
    this.#waits++
    this.#announcePause(code, detail, needBytes)
    try {
      do {
        await this.nap(this.timings.pollMs)
        this.throwIfStopped()
      } while (this.userPaused || (this.#resumes === resumesBefore && !(await test().catch(() => false))))
    } finally {
      this.#waits--
    }
    if (this.#waits === 0) this.#announceResume()
  }

  /** Sleeps, but no longer than until the person resumes or the job is stopped. */
  async nap(ms: number): Promise<void> {
    if (this.stopped.aborted) return
    await sleep(ms, undefined, { signal: this.#naps.signal }).catch(() => {})
  }

  #wake() {
    this.#naps.abort()
    this.#naps = new AbortController()
  }

  #announcePause(code: RenderPauseCode, detail: string, needBytes?: number) {
    this.#setState('paused')
    this.#pause = { type: 'paused', code, detail, needBytes, percent: this.manifest.percent }
    this.emit(this.#pause)
  }

  #announceResume() {
    this.#setState('running')
    this.#pause = null
    this.emit({ type: 'resumed', percent: this.manifest.percent })
  }

  #setState(state: 'running' | 'paused') {
    if (this.manifest.state === state) return
    this.manifest.state = state
    this.save().catch(() => {}) // the next finished step writes it again
  }
}

export const workingStage = 'Rendering on this device'

function signal(child: ChildProcess, name: NodeJS.Signals): boolean {
  try {
    return child.exitCode === null && child.signalCode === null && child.kill(name)
  } catch {
    return false // this system does not know the signal
  }
}
