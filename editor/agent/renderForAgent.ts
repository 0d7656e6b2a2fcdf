/*
 * Turns the timeline into a film for the assistant, trying this machine first unless the cloud is
 * preferred. Size, frame rate and order are settled once, so both ways render the same order. A
 * local renderer that is unavailable or refuses gives its reasons, and these travel along into the
 * cloud result or into the error if the cloud cannot take over. A local render that began and
 * failed ends the request instead. Cloud jobs are followed to their end or for 20 minutes.
 */
import { leftOutText, usesDeviceFootage } from '../model/exportBlockers'
import type { CompositionStore } from '../model/store'
import { followCloudRender } from '../host/cloudRenders/followCloudRender'
import { CloudOrderError, orderCloudRender } from '../host/cloudRenders/orderCloudRender'
import { exportOutputSize, type FrameSize } from '../host/export/exportSettings'
import { filmOrder, type FilmOrder } from '../host/export/filmOrder'
import { renderLocally } from '../host/export/localExport'
import { currentEditorShell, type LocalRenderOutput } from '../services/editorShell'
import { VideoEditorApi } from '../services/videoEditorApi'
import type { RenderJob } from '../services/videoEditorRecords'

export interface AgentRenderOptions {
  aspectKey?: string
  /** "720p" to "2160p". */
  resolution?: string
  fps?: number
  quality?: string
  excludeAudio?: boolean
  outputName?: string
  /** "cloud" leaves this machine out of it. */
  prefer?: string
}

export type AgentRenderResult = FilmOrder['output'] & {
  /** What the film is made without; empty when it has everything. */
  leftOut: string
} & (
    | ({ mode: 'local' } & LocalRender)
    | {
        mode: 'cloud'
        jobId: string
        orgFileId: string
        streamPath: string | null
        variants: RenderJob['variants']
        fellBackBecause?: string[]
      }
  )

type LocalRender = Pick<LocalRenderOutput, 'id' | 'path' | 'sizeBytes'>

/**
 * The message for a render that is left running says "20 minutes" in words, so change both
 * together.
 */
const PATIENCE_MS = 20 * 60 * 1000

/** The canvas as it is, unless another shape or resolution is asked for. */
export function exportSizeFor(
  { aspectKey, resolution }: Pick<AgentRenderOptions, 'aspectKey' | 'resolution'>,
  width: number,
  height: number,
): FrameSize {
  if (!aspectKey && !resolution) return { width, height }
  // The missing half is filled in: "720p" alone goes on with 16:9, and "9:16" alone with 1080p.
  // The canvas proportions are passed beside them, for example 1920 / 1080 = 1.78.
  const wanted = { aspectKey: aspectKey ?? '16:9', resolution: resolution ?? '1080p' }
  return exportOutputSize(wanted, width / height)
}

/** Renders the timeline: on this machine where that is possible, else in the cloud. */
export async function renderForAgent(
  { composition }: CompositionStore,
  orgId: string,
  options: AgentRenderOptions,
): Promise<AgentRenderResult> {
  const { quality = 'balanced', excludeAudio = false, outputName = 'export' } = options
  // `||` is used for the composition's frame rate so that 0 also becomes 30.
  const output = {
    ...exportSizeFor(options, composition.width, composition.height),
    fps: options.fps ?? (composition.fps || 30),
  }
  const order = filmOrder(composition, output, { quality, excludeAudio, outputName })
  const film = { ...output, leftOut: leftOutText(composition) }
  const reasons: string[] = []
  if (options.prefer !== 'cloud') {
    const rendered = await renderHere(order, orgId)
    // Only a finished local render has a `path`; the other answer carries reasons.
    if ('path' in rendered) return { mode: 'local', ...film, ...rendered }
    reasons.push(...rendered.reasons)
  }
  // Stays empty when the cloud was preferred, because then nothing was tried here. Two reasons are
  // joined as "a; b".
  const refused = reasons.length > 0 ? ` — and the local renderer refused: ${reasons.join('; ')}` : ''
  // Asked only after the local attempt, because footage of this device bars the cloud alone.
  if (usesDeviceFootage(order.composition)) {
    throw new Error(
      `This project uses footage from this device, which cannot be sent to the cloud renderer${refused}. Add that media to the library, or remove the feature blocking the local render.`,
    )
  }
  const job = await renderInCloud(order, orgId, refused)
  // `fellBackBecause` is absent, not empty, when the cloud was asked for from the start.
  return { mode: 'cloud', ...film, ...job, ...(reasons.length > 0 && { fellBackBecause: reasons }) }
}

/**
 * Returning reasons lets the cloud take over, while throwing ends the whole request. So a refusal
 * or a missing renderer falls back, but a failed or cancelled render does not.
 */
async function renderHere(order: FilmOrder, orgId: string): Promise<LocalRender | { reasons: string[] }> {
  const ended = currentEditorShell()?.capabilities.localRenderPlan
    ? await renderLocally(order, orgId)
    : { outcome: 'unavailable' as const }
  switch (ended.outcome) {
    case 'done': {
      const { id, path, sizeBytes } = ended.output
      return { id, path, sizeBytes }
    }
    case 'refused':
      return { reasons: ended.reasons }
    case 'unavailable':
      return { reasons: ['this build cannot render locally'] }
    case 'failed':
      throw new Error(ended.message)
    case 'cancelled':
      throw new Error('The local render did not produce a file.')
  }
}

async function renderInCloud(order: FilmOrder, orgId: string, refusedHere: string) {
  const jobId = await orderCloudRender(orgId, order).catch((failure: unknown) => {
    // Only errors of the ordering steps are reworded; others pass through unchanged.
    throw failure instanceof CloudOrderError ? new Error(orderText(failure, refusedHere)) : failure
  })
  if (!jobId) throw new Error('The renderer would not start this job.')
  const deadline = Date.now() + PATIENCE_MS
  // Once the deadline has passed, following stops with the end `left`. That gives up the waiting,
  // not the job, whose id goes into the message.
  const ended = await followCloudRender(orgId, jobId, { isWanted: () => Date.now() <= deadline })
  switch (ended.end) {
    case 'done': {
      // The defaults turn missing fields into null, as the result type demands.
      const { orgFileId, streamPath = null, variants = null } = ended.job
      return { jobId, orgFileId, streamPath, variants }
    }
    case 'failed':
      throw new Error(ended.message ?? 'The render failed.')
    case 'cancelled':
      throw new Error('The render was canceled from the queue.')
    case 'lost':
      throw new Error(`Lost contact with the render (job ${jobId}).`)
    case 'left':
      throw new Error(
        `The render is still running after 20 minutes (job ${jobId}). It carries on in the cloud and lands in the workspace library when it finishes.`,
      )
  }
}

function orderText({ step, reason }: CloudOrderError, refusedHere: string): string {
  // Failed drawing or uploading of titles has nothing to do with the local refusal, so only the
  // last case mentions it.
  if (step === 'drawing') return reason ?? 'The titles and shapes could not be drawn for this render.'
  if (step === 'sending') {
    return `The titles and shapes could not be uploaded for this render: ${reason}.`
  }
  const why = reason ?? 'The renderer would not start this job.'
  // The full stop moves to the end: "Queue is full." becomes "Queue is full — and the local
  // renderer refused: a."
  return refusedHere ? `${why.replace(/\.$/, '')}${refusedHere}.` : why
}

/** Keeps a cloud render among the workspace's files. */
export async function saveRenderToLibrary(
  orgId: string,
  renderedOrgFileId: string,
  { fileName = '', folderId = null }: { fileName?: string; folderId?: string | null } = {},
): Promise<{ orgFileId: string; fileName: string }> {
  const { data } = await VideoEditorApi.exportToFiles(orgId, {
    renderedOrgFileId,
    mode: 'new',
    targetOrgFileId: null,
    fileName,
    folderId,
    scopeType: null,
    scopeId: null,
  })
  // An answer without a file id counts as a failure, even if the request itself went through.
  if (!data?.orgFileId) throw new Error('The render could not be saved into the library.')
  return { orgFileId: data.orgFileId, fileName: data.fileName ?? fileName }
}
