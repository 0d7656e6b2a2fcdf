import { reactive } from 'vue'
import type { RenderPauseCode, RenderResult } from '../../../bridge/localRender'
import type { RenderPayload } from '../../model/store/payloadTypes'
import type { ExportResult } from './exportResult'
import type { RenderTarget } from './renderTarget'

export interface PauseInfo {
  code: RenderPauseCode
  detail: string
  needBytes?: number
}

/** A finished video that waits to be sent on. */
export interface RenderedVideo {
  /** `tovu-local://<grant id>` */
  generatedUrl: string | null
  generatedSizeBytes: number
  /** Of the file's name; the project's settings may be those of another render by now. */
  extension: string
  localVariants: NonNullable<RenderResult['variants']>
  /** Further versions that could not be made. */
  missingVariants: string[]
  /** What was rendered, to tell whether the edit has moved on; null when that is not known. */
  renderedPayloadJson: string | null
  /** The user has it where they wanted it. */
  isDelivered: boolean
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
  posterUrl: null,
})

export const createRenderState = (): RenderState =>
  reactive({
    ...atRest(),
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

export function renderedOf(output: RenderResult, renderedPayloadJson: string | null = null): RenderedVideo {
  return {
    generatedUrl: output.previewUrl ?? null,
    generatedSizeBytes: output.sizeBytes,
    extension: output.path.slice(output.path.lastIndexOf('.') + 1),
    localVariants: output.variants ?? [],
    missingVariants: output.missingVariants ?? [],
    renderedPayloadJson,
    isDelivered: false,
  }
}
