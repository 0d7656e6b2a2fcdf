import { reactive } from 'vue'
import type { RenderPauseCode, RenderResult } from '../../../bridge/localRender'
import type { RenderPayload } from '../../model/store/payloadTypes'
import { apiUrl } from '../../services/requestHeaders'
import type { PublishAccount, RenderJobVariant } from '../../services/videoEditorRecords'
import type { Notify, ToastTone } from '../../workspace/editorToast'
import type { ExportDestinations } from './exportDestinations'
import type { ExportResult } from './exportResult'
import type { RenderTarget } from './renderTarget'

export interface PauseInfo {
  code: RenderPauseCode
  detail: string
  needBytes?: number
}

/** A finished video that waits to be sent on. */
export interface RenderedVideo {
  where: RenderTarget
  /** `tovu-local://<grant id>`, or an object URL of a video from the cloud. */
  generatedUrl: string | null
  /** Where the cloud streams it from. */
  streamPath: string | null
  generatedSizeBytes: number
  /** Of the file's name; the project's settings may be those of another render by now. */
  extension: string
  localVariants: NonNullable<RenderResult['variants']>
  /** The video as a file of the workspace, once it is one. */
  fileId: string | null
  cloudVariants: readonly RenderJobVariant[]
  /** Further versions that could not be made. */
  missingVariants: string[]
  /** What was rendered, to tell whether the edit has moved on; null when that is not known. */
  renderedPayloadJson: string | null
  /** The user has it where they wanted it. */
  isDelivered: boolean
  /** The shell's render of a delivered video. */
  savedRenderId: string | null
  madeAtMs: number
}

/** The export that this window shows. */
export interface RenderState {
  heldPayload: RenderPayload | null
  exportDialogOpen: boolean
  renderWhere: RenderTarget
  generating: boolean
  exporting: boolean
  /** 0 to 100. */
  progress: number
  progressStage: string
  remainingMs: number | undefined
  renderPaused: boolean
  pauseInfo: PauseInfo | null
  generateStartedAt: number
  canMinimize: boolean
  rendered: RenderedVideo | null
  /** Why the last render came to nothing. */
  failure: string
  results: ExportResult[]
  /** Where the last delivery went; none for the video of a post. */
  sentTo: ExportDestinations | null
  /** The accounts that the workspace can publish to. */
  accounts: readonly PublishAccount[]
  posterUrl: string | null
  renderTitle: string | null
  /** The id of the render on show, once the shell has named it. */
  attachedRenderId: string | null
}

const atRest = () => ({
  heldPayload: null,
  exportDialogOpen: false,
  generating: false,
  exporting: false,
  progress: 0,
  progressStage: '',
  remainingMs: undefined,
  renderPaused: false,
  pauseInfo: null,
  canMinimize: false,
  rendered: null,
  failure: '',
  results: [],
  sentTo: null,
  posterUrl: null,
})

export const createRenderState = (): RenderState =>
  reactive({
    ...atRest(),
    accounts: [],
    renderWhere: 'local',
    generateStartedAt: Date.now(),
    renderTitle: null,
    attachedRenderId: null,
  })

/** Shows no export any more. A render that still runs goes on. */
export function resetRenderState(state: RenderState): void {
  if (state.posterUrl) URL.revokeObjectURL(state.posterUrl)
  Object.assign(state, atRest())
}

/** What this device rendered. */
export function renderedOf(output: RenderResult, renderedPayloadJson: string | null = null): RenderedVideo {
  return {
    where: 'local',
    generatedUrl: output.previewUrl ?? null,
    streamPath: null,
    generatedSizeBytes: output.sizeBytes,
    extension: output.path.slice(output.path.lastIndexOf('.') + 1),
    localVariants: output.variants ?? [],
    fileId: null,
    cloudVariants: [],
    missingVariants: output.missingVariants ?? [],
    renderedPayloadJson,
    isDelivered: false,
    savedRenderId: null,
    madeAtMs: Date.now(),
  }
}

/** What is saved of a video: the cloud's copy rather than the one that the page plays. */
export const sourceUrlOf = ({ streamPath, generatedUrl }: RenderedVideo) =>
  streamPath ? apiUrl(streamPath) : generatedUrl

/** A video from the cloud lies in the page's own memory. */
export function releaseVideo(rendered: Pick<RenderedVideo, 'generatedUrl'> | null | undefined): void {
  if (rendered?.generatedUrl?.startsWith('blob:')) URL.revokeObjectURL(rendered.generatedUrl)
}

/** The dialog shows it, also to a user who comes back to it later; only without a dialog there is a notice. */
export function tellFailure(state: RenderState, notify: Notify, text: string, tone: ToastTone): void {
  state.failure = text
  state.progressStage = ''
  if (!state.exportDialogOpen) notify(text, tone)
}
