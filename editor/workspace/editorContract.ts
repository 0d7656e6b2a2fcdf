import type { TranslateCaptions } from '../media-tools/captions/exportedCaptions'
import type { PlaybackClock } from '../model/playbackClock'
import type { RenderPayload } from '../model/store/payloadTypes'
import type { CompositionChange } from '../model/compositionChanges'
import type { CompositionStore } from '../model/store'
import type { EditorComposition, MediaItem, ShelfItem, UnresolvedSource } from '../model/types'
import type { PickedFile } from '../panels/library/libraryEvents'
import type { MusicLibrary } from '../panels/library/music/musicLibrary'
import type { MusicTrack } from '../services/contentApi'
import type { SentFile } from '../services/project/journal/uploadStashed'
import type { MediaTransfer } from '../services/project/sessionState'
import type {
  AiGenerateRequest,
  CaptionAbilities,
  CaptionAnswer,
  GeneratedMedia,
  ProjectVisibility,
} from '../services/videoEditorRecords'
import type { TemplatesApi } from './templates/templatesApi'

type CaptionAnalysis = CaptionAnswer & Required<Pick<CaptionAnswer, 'segments' | 'words'>>

export interface AiRequest extends Omit<AiGenerateRequest, 'seedOrgFileId'> {
  /** A picture of the neighbouring frame, to continue from. */
  seedBlob?: Blob | null
}

/** What the editor asks of its host. A tool whose service is absent is not offered. */
export interface EditorHostServices {
  /** Sends a file to the workspace's cloud. */
  uploadRecording?: (file: File, kind: 'audio' | 'video') => Promise<SentFile>
  resolvePickedFile?: (file: PickedFile) => Promise<MediaItem | null>
  /** Null when the cloud made nothing; a refusal is thrown with its reason. */
  aiGenerate?: (request: AiRequest) => Promise<GeneratedMedia | null>
  resolveTrackUrl?: (trackId: string) => Promise<string | null>
  /** What the cloud lacks for captions; null when it can do everything. */
  captionAbilities?: () => Promise<CaptionAbilities | null>
  /** How far the captions are that are being made, from 0 to 1. */
  captionProgress?: () => Promise<number>
  /** Takes the render payload, perhaps with a range or the purpose "tidy". */
  generateCaptions?: (request: object) => Promise<CaptionAnalysis | null>
  translateCaptions?: TranslateCaptions
  templatesApi?: TemplatesApi
}

export interface EditorProps extends EditorHostServices {
  /** The editor is open. It closes itself by `update:modelValue`. */
  modelValue?: boolean
  /** Shown when no project is saved by this host. */
  title?: string
  /** What a new project begins with. */
  seedMedia?: MediaItem[]
  compositionSize?: { width: number; height: number; fps?: number } | null
  /** A saved project; without it a new one begins. */
  initialComposition?: EditorComposition | null
  /** Playable addresses of the saved project's cloud files. */
  mediaUrls?: Record<string, string>
  projectName?: string
  visibility?: ProjectVisibility
  /** Absent when this host saves nothing. */
  saveState?: 'idle' | 'saving' | 'saved' | 'error'
  savedAt?: string | null
  saveError?: string | null
  transfers?: MediaTransfer[]
  /** The latest upload that ended: its placeholder now has a file. */
  mediaIdSwap?: { from: string; to: string } | null
  /** Runs on without being shown. */
  hidden?: boolean
  musicLibrary?: MusicLibrary
  musicTracks?: readonly MusicTrack[]
  orgId?: string | null
  /** Rises whenever the person signed in again. */
  sessionEpoch?: number
  exporting?: boolean
}

export interface ReplaceSourceRequest {
  clipId: string
  previousId: string | null
  unresolved: UnresolvedSource | null
}

export interface CloudUploadItem {
  id: string
  url: string
  name: string
  mimeType?: string
}

export interface EditorEvents {
  'update:modelValue': [open: false]
  export: [payload: RenderPayload]
  /** The whole of it is read from `comp` when it is saved. */
  changed: [change: CompositionChange]
  rename: [name: string]
  visibility: [visibility: ProjectVisibility]
  'retry-upload': [transferId: string]
  'save-now': []
  'replace-source': [request: ReplaceSourceRequest]
  'delete-file': [item: ShelfItem]
  'cloud-upload': [files: CloudUploadItem[]]
  'reveal-cloud-file': [fileId: string]
  closed: []
}

export type EditorEmit = <Name extends keyof EditorEvents>(name: Name, ...payload: EditorEvents[Name]) => void

/** What the host reads and calls through its reference to the editor. */
export interface EditorHandle {
  comp: CompositionStore
  playback: PlaybackClock
  /** Puts a file in place of the clip that `replace-source` was last sent for. */
  applyReplacement(media: MediaItem): void
}
