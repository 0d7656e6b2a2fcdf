import type { Ask, AskWithProgress } from './call'
import type { RenderAspect, RenderLut, RenderPlan } from './renderPlan'

/** What a render plan's job reports. A window hears of all that it has ordered or follows. */
export type RenderEvent = { id: string } & RenderNews

export type RenderNews =
  /** Another one has to end first; it goes without its name when it is somebody else's. */
  | { type: 'waiting'; behind: string; isPaused: boolean }
  | {
      type: 'progress'
      percent: number
      stage: string
      /** Judged by the speed of the picture so far; absent until that is known. */
      remainingMs?: number
    }
  | { type: 'paused'; code: RenderPauseCode; detail: string; needBytes?: number; percent: number }
  | { type: 'resumed'; percent: number }
  | { type: 'failed'; code: string; detail: string }

export type RenderPauseCode = 'user' | 'disk-full' | 'source-missing' | 'network'

/**
 * Of a finished video: the person has it elsewhere, or wants to see it no more. Once both hold, the shell's copy is
 * deleted; without "saved" it stays.
 */
export type RenderAcknowledgement = 'saved' | 'dismissed'

export interface RenderVariant {
  key: RenderAspect['key']
  path: string
  width: number
  height: number
  sizeBytes: number
  /** `tovu-local://<grant id>` of the file, once it has crossed the bridge. */
  previewUrl?: string | null
}

export interface RenderResult {
  /** The job's; a result that an earlier version has stored lacks it. */
  id?: string
  path: string
  sizeBytes: number
  previewUrl?: string | null
  variants?: RenderVariant[]
  /** Extra versions that could not be made. */
  missingVariants?: string[]
}

interface RenderOutline {
  id: string
  outputName: string
  startedAt: number
  durationMs: number
}

interface RunningRender extends RenderOutline {
  kind: 'running'
  percent: number
  stage: string
  /** Only for a pause that the user asked for. */
  paused: boolean
}

interface FinishedRender extends RenderOutline {
  kind: 'done'
  result: RenderResult
}

export type LocalRenderStatus = (RunningRender | FinishedRender) & {
  /** Further ones that are finished and that nobody has acknowledged, the newest first. */
  others?: FinishedRender[]
}

/** A render that the last run of the application left unfinished. */
export interface PendingRender extends RenderOutline {
  percent: number
  /** Those that waited for it, in their order. */
  others?: PendingRender[]
}

export interface Refused {
  ok: false
  error: string
}

export type RenderPlanAnswer =
  | { ok: true; cancelled: true }
  | ({ ok: true; cancelled?: undefined; idle?: undefined } & RenderResult)
  | Refused

type AttachAnswer = RenderPlanAnswer | { ok: true; idle: true; cancelled?: undefined }

/** A render in one FFmpeg run, without pause or resume. */
export interface LocalRenderJob {
  width: number
  height: number
  fps: number
  videoBitrate: number
  audioBitrate?: number
  filterComplex: string
  map: { video: string; audio?: string }
  inputs: LocalRenderInput[]
  luts?: RenderLut[]
  outputName: string
  durationMs: number
}

export type LocalRenderInput =
  | { data: string; url?: undefined; label: string }
  | { url: string; data?: undefined; headers?: Record<string, string>; label: string }

type LocalRenderAnswer = { ok: true; path: string; sizeBytes: number } | Refused

interface RenderProgress {
  percent: number
  stage: string
}

export interface LocalRenderCalls {
  'tovu:local-render-available': () => boolean
  'tovu:local-render': (job: LocalRenderJob) => LocalRenderAnswer
  'tovu:local-render-cancel': (id?: string) => void
  'tovu:local-render-plan': (plan: RenderPlan) => RenderPlanAnswer
  'tovu:local-render-status': () => LocalRenderStatus | null
  'tovu:local-render-attach': (id?: string) => AttachAnswer
  'tovu:local-render-ack': (id: string, what?: RenderAcknowledgement) => void
  'tovu:local-render-forget': (person: string) => void
  'tovu:local-render-pause': () => void
  'tovu:local-render-resume': () => void
  'tovu:local-render-pending': () => PendingRender | null
  'tovu:local-render-resume-pending': (id?: string) => RenderPlanAnswer
  'tovu:local-render-discard-pending': () => void
}

export interface LocalRenderPushes {
  'tovu:local-render-progress': RenderProgress
  'tovu:local-render-event': RenderEvent
}

/** They reach the renders of the person who is signed in, as `giveBackLocalMedia` named them, and nobody else's. */
export interface LocalRenderMethods {
  localRenderAvailable: Ask<LocalRenderCalls['tovu:local-render-available']>
  localRender(
    job: LocalRenderJob,
    onProgress?: (percent: number, stage: string) => void,
  ): Promise<LocalRenderAnswer>
  /** Stops the plan of this id; without one, the single-pass render and the running plan. */
  cancelLocalRender: Ask<LocalRenderCalls['tovu:local-render-cancel']>
  localRenderPlan: AskWithProgress<LocalRenderCalls['tovu:local-render-plan'], RenderEvent>
  /** The running job, else a finished one that nobody has acknowledged. */
  localRenderStatus: Ask<LocalRenderCalls['tovu:local-render-status']>
  /** Follows the job of this id, which may have ended; without one, that which runs. */
  attachLocalRender: AskWithProgress<LocalRenderCalls['tovu:local-render-attach'], RenderEvent>
  acknowledgeLocalRender: Ask<LocalRenderCalls['tovu:local-render-ack']>
  /** Deletes all renders of a person whose account is gone, also those under way. */
  forgetLocalRenders: Ask<LocalRenderCalls['tovu:local-render-forget']>
  pauseLocalRender: Ask<LocalRenderCalls['tovu:local-render-pause']>
  resumeLocalRender: Ask<LocalRenderCalls['tovu:local-render-resume']>
  pendingLocalRender: Ask<LocalRenderCalls['tovu:local-render-pending']>
  resumePendingLocalRender: AskWithProgress<LocalRenderCalls['tovu:local-render-resume-pending'], RenderEvent>
  discardPendingLocalRender: Ask<LocalRenderCalls['tovu:local-render-discard-pending']>
}
