import { ASPECT_PRESETS } from '../model/aspects'
import { usesDeviceFootage } from '../model/exportBlockers'
import { even } from '../model/numbers'
import type { CompositionStore } from '../model/store'
import { copyOf } from '../model/store/copies'
import type { EditorComposition } from '../model/types'
import { carriedPictures } from '../render/cloud/carriedPictures'
import { atOutputSize } from '../render/prepare/atOutputSize'
import { cloudOverlayPatches } from '../render/prepare/cloudOverlayPatches'
import { prepareRenderPlan } from '../render/prepare/prepareRenderPlan'
import { currentEditorShell } from '../services/editorShell'
import { messageOf } from '../services/messageOf'
import { pause } from '../services/pause'
import { VideoEditorApi } from '../services/videoEditorApi'
import type { RenderJob } from '../services/videoEditorRecords'
import { reasonOr } from './cloudReasons'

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

interface Output {
  width: number
  height: number
  fps: number
}

export type AgentRenderResult = Output &
  (
    | { mode: 'local'; path: string; sizeBytes: number }
    | {
        mode: 'cloud'
        jobId: string
        orgFileId: string
        streamPath: string | null
        variants: RenderJob['variants']
        fellBackBecause?: string[]
      }
  )

const POLL_MS = 3000
const PATIENCE_MS = 20 * 60 * 1000
const MOST_LOST_POLLS = 60

/** The canvas as it is, unless another shape or resolution is asked for. */
export function exportSizeFor(
  { aspectKey, resolution }: Pick<AgentRenderOptions, 'aspectKey' | 'resolution'>,
  width: number,
  height: number,
): { width: number; height: number } {
  if (!aspectKey && !resolution) return { width, height }
  const preset = ASPECT_PRESETS.find(({ key }) => key === (aspectKey ?? '16:9'))
  const ratio = preset ? preset.width / preset.height : width / height
  const shortSide = Number(resolution?.replace('p', '')) || 1080
  return ratio >= 1
    ? { width: even(shortSide * ratio), height: even(shortSide) }
    : { width: even(shortSide), height: even(shortSide / ratio) }
}

/** Renders the timeline: on this machine where that is possible, else in the cloud. */
export async function renderForAgent(
  comp: CompositionStore,
  orgId: string,
  options: AgentRenderOptions,
): Promise<AgentRenderResult> {
  const composition = copyOf(comp.composition) // edits go on meanwhile
  const output = {
    ...exportSizeFor(options, composition.width, composition.height),
    fps: options.fps ?? (composition.fps || 30),
  }
  const reasons: string[] = []
  if (options.prefer !== 'cloud') {
    const rendered = await renderHere(composition, orgId, output, options)
    if ('path' in rendered) return { mode: 'local', ...output, ...rendered }
    reasons.push(...rendered.reasons)
  }
  if (usesDeviceFootage(composition)) {
    const refused = reasons.length > 0 ? ` — and the local renderer refused: ${reasons.join('; ')}` : ''
    throw new Error(
      `This project uses footage from this device, which cannot be sent to the cloud renderer${refused}. Add that media to the library, or remove the feature blocking the local render.`,
    )
  }
  const job = await renderInCloud(comp.exportPayload(), composition, orgId, output, options)
  return { mode: 'cloud', ...output, ...job, ...(reasons.length > 0 && { fellBackBecause: reasons }) }
}

async function renderHere(
  composition: EditorComposition,
  orgId: string,
  output: Output,
  options: AgentRenderOptions,
): Promise<{ path: string; sizeBytes: number } | { reasons: string[] }> {
  const { capabilities, localRenderPlan } = currentEditorShell() ?? {}
  if (!capabilities?.localRenderPlan || !localRenderPlan)
    return { reasons: ['this build cannot render locally'] }
  const { outputName = 'export', quality = 'balanced', excludeAudio = false } = options
  const { plan, reasons } = await prepareRenderPlan(atOutputSize(composition, output), orgId, {
    outputName,
    quality,
    excludeAudio,
  })
  if (!plan) return { reasons }
  const rendered = await localRenderPlan(plan)
  if (!rendered) throw new Error('The local render did not produce a file.')
  return { path: rendered.path, sizeBytes: rendered.sizeBytes }
}

async function renderInCloud(
  payload: object,
  composition: EditorComposition,
  orgId: string,
  output: Output,
  options: AgentRenderOptions,
) {
  const { quality = 'balanced', excludeAudio = false, outputName = null } = options
  const pictures = await cloudOverlayPatches(composition, output.width, output.height)
  const { data, error } = await VideoEditorApi.createRenderJob(orgId, {
    payload: {
      ...payload,
      ...output,
      quality,
      excludeAudio,
      extraAspects: (composition.extraAspects ?? []).filter(Boolean),
      ...(await carriedPictures(orgId, pictures).catch(refusedPictures)),
    },
    tier: 'normal',
    emailOnComplete: false,
    projectName: outputName,
  })
  if (!data?.id) throw new Error(reasonOr(error, 'The renderer would not start this job.'))
  return finishedJob(orgId, data.id)
}

function refusedPictures(failure: unknown): never {
  throw new Error(
    `The titles and shapes could not be uploaded for this render: ${messageOf(failure, 'unknown')}.`,
  )
}

async function finishedJob(orgId: string, jobId: string) {
  const deadline = Date.now() + PATIENCE_MS
  let lostPolls = 0
  while (Date.now() <= deadline) {
    await pause(POLL_MS)
    const { data: job, status } = await VideoEditorApi.getRenderJob(orgId, jobId)
    lostPolls = status === 0 ? lostPolls + 1 : 0
    if (lostPolls > MOST_LOST_POLLS) throw new Error(`Lost contact with the render (job ${jobId}).`)
    if (job?.status === 'failed') throw new Error(job.errorMessage || 'The render failed.')
    if (job?.status === 'canceled') throw new Error('The render was canceled from the queue.')
    if (job?.status !== 'done' || !job.orgFileId) continue
    const { orgFileId, streamPath = null, variants = null } = job
    return { jobId, orgFileId, streamPath, variants }
  }
  throw new Error(
    `The render is still running after 20 minutes (job ${jobId}). It carries on in the cloud and lands in the workspace library when it finishes.`,
  )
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
  if (!data?.orgFileId) throw new Error('The render could not be saved into the library.')
  return { orgFileId: data.orgFileId, fileName: data.fileName ?? fileName }
}
