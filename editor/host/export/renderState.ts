import { reactive } from 'vue'
import type { RenderPauseCode, RenderResult } from '../../../bridge/localRender'
import type { RenderPayload } from '../../model/store/payloadTypes'
import type { FileTarget } from '../../services/project/openProject'
import type { EditorSession } from '../../services/project/useEditorSession'
import { apiUrl } from '../../services/requestHeaders'
import type { PublishAccount, RenderJobVariant } from '../../services/videoEditorRecords'
import type { ExportDestinations } from './exportDestinations'
import type { ExportResult } from './exportResult'
import type { FilmOrder } from './filmOrder'
import type { FilmSource } from './filmSource'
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
  /** The user has it where they wanted it. */
  isDelivered: boolean
  /** The shell's render of a delivered video. */
  savedRenderId: string | null
  madeAtMs: number
}

/** How far an export is. */
export type ExportPhase =
  | { is: 'preparing'; stage: string }
  /** Progress goes to 100. */
  | { is: 'running'; progress: number; stage: string; remainingMs?: number; pause: PauseInfo | null }
  /** It came to nothing; without a reason when the user wanted that. */
  | { is: 'stopped'; why: string }
  | { is: 'ready'; video: RenderedVideo }
  /** No destinations: the video takes the place of a post's. */
  | { is: 'sending'; video: RenderedVideo; to: ExportDestinations | null; stage: string }
  | { is: 'sent'; video: RenderedVideo; to: ExportDestinations | null; results: ExportResult[] }

/** Where the files of a project belong, also after another one has taken its place on screen. */
export interface FilmHome {
  mode: 'file' | 'variant' | 'project'
  variantTarget: unknown
  fileTarget: FileTarget | null
  defaultFolderId: string | null
  defaultScopeType: string | null
  defaultScopeId: string | null
}

/**
 * One film on its way from a project to its places. Whatever works on it writes here and nowhere else, so it can go
 * on while another one is on show.
 */
export interface FilmExport {
  /** As its renderer names it; the cloud does so when it begins. */
  renderId: string | null
  where: RenderTarget
  /** Of the project that it is made from. */
  title: string
  /** Null for one that another window, or an earlier run, began. */
  madeFrom: FilmSource | null
  home: FilmHome
  /** How it is to be; null for one whose beginning this window has not seen. */
  output: FilmOrder['output'] | null
  startedAt: number
  canMinimize: boolean
  phase: ExportPhase
}

/** What the exports of this window share. */
export interface RenderState {
  exportDialogOpen: boolean
  /** What the editor asked to have exported. */
  heldPayload: RenderPayload | null
  posterUrl: string | null
  /** The accounts that the workspace can publish to. */
  accounts: readonly PublishAccount[]
  /** Those that this window began or showed and that are not done with. */
  films: FilmExport[]
  /** The one that the dialog shows. */
  shown: FilmExport | null
}

export const createRenderState = (): RenderState =>
  reactive({
    exportDialogOpen: false,
    heldPayload: null,
    posterUrl: null,
    accounts: [],
    films: [],
    shown: null,
  })

const nowhere: FilmHome = {
  mode: 'project',
  variantTarget: null,
  fileTarget: null,
  defaultFolderId: null,
  defaultScopeType: null,
  defaultScopeId: null,
}

export const homeOf = (session: EditorSession): FilmHome => ({
  mode: session.mode.value,
  variantTarget: session.variantTarget.value,
  fileTarget: session.fileTarget.value,
  defaultFolderId: session.defaultFolderId.value,
  defaultScopeType: session.defaultScopeType.value,
  defaultScopeId: session.defaultScopeId.value,
})

/** Facts that are missing are those of a film whose beginning this window has not seen. */
export const createFilm = (
  facts: Pick<FilmExport, 'where' | 'title' | 'phase'> & Partial<FilmExport>,
): FilmExport =>
  reactive({
    renderId: null,
    madeFrom: null,
    home: nowhere,
    output: null,
    startedAt: Date.now(),
    canMinimize: true,
    ...facts,
  })

/** The finished video, wherever it is on its way. */
export const videoOf = ({ phase }: FilmExport): RenderedVideo | null =>
  'video' in phase ? phase.video : null

export const isBeingMade = ({ phase }: FilmExport) => phase.is === 'preparing' || phase.is === 'running'

/** What this device rendered. */
export function renderedOf(output: RenderResult): RenderedVideo {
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
    isDelivered: false,
    savedRenderId: null,
    madeAtMs: Date.now(),
  }
}

/** What is saved of a video: the cloud's copy rather than the one that the page plays. */
export const sourceUrlOf = ({ streamPath, generatedUrl }: RenderedVideo) =>
  streamPath ? apiUrl(streamPath) : generatedUrl

/** A video from the cloud lies in the page's own memory. */
export function releaseVideo(video: Pick<RenderedVideo, 'generatedUrl'> | null): void {
  if (video?.generatedUrl?.startsWith('blob:')) URL.revokeObjectURL(video.generatedUrl)
}
