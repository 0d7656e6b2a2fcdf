import type { CaptionSegment } from '../model/store/captionSegments'
import type {
  ColorGrade,
  EditorComposition,
  LookEffect,
  MediaItem,
  MediaRef,
  SaveSnapshot,
  TemplateSlot,
  VoiceMode,
} from '../model/types'

/**
 * What the cloud's video-editor services send and take. Servers may leave out what they don't know, so most
 * fields are optional.
 */

// ---- Projects ----

export type ProjectVisibility = 'public' | 'private' | 'org_only'

/** Kept with the project for its exports; the export dialog owns its fields. */
export type ExportSettings = Record<string, unknown>

export interface ProjectMedia {
  orgFileId: string
  streamPath?: string | null
  mimeType?: string
  displayName?: string
  sizeBytes?: number
  missing?: boolean
}

export interface OpenedProject {
  fileId?: string
  projectName?: string
  visibility?: ProjectVisibility
  /** The project belongs to another workspace: the first save creates one of our own. */
  foreign?: boolean
  exportSettings?: ExportSettings | null
  composition?: EditorComposition
  contentHash?: string
  updatedAt?: string
  media?: ProjectMedia[]
  /** How many files of another workspace's project were copied into ours. */
  copiedMedia?: number
}

export interface NewProject extends SaveSnapshot {
  projectName: string
  folderId?: string | null
  scopeType?: string | null
  scopeId?: string | null
  visibility?: ProjectVisibility
  exportSettings?: ExportSettings
  source?: { orgFileId: string } | null
  /** Files this editor uploaded for the project before it existed. */
  adoptFileIds?: string[]
}

export interface CreatedProject {
  fileId: string
  contentHash?: string
}

export interface ProjectSave {
  /** Absent when it was not changed here. */
  projectName?: string
  composition: EditorComposition
  mediaRefs: MediaRef[]
  exportSettings?: ExportSettings
  visibility?: ProjectVisibility
  clientId: string
  /** The content hash this work is based on; the server refuses when its copy has moved on. */
  baseHash: string | null
}

export interface SavedProject {
  projectName?: string
  contentHash?: string
  savedAt?: string
}

export interface LeaseHolder {
  deviceLabel?: string
  userName?: string
  since?: string
}

export interface LeaseGrant {
  grant: { generation: number; heartbeatMs: number }
}

/** The body of a 409 answer to a save or a lease call. */
export type ProjectConflict =
  | { code: 'project_held'; holder?: LeaseHolder }
  | { code: 'lease_lost'; holder?: LeaseHolder }
  | { code: 'stale_write'; serverHash?: string; serverUpdatedAt?: string }

export interface ProbeAnswer {
  width?: number
  height?: number
  fps?: number
  durationMs?: number
  hasAudio?: boolean
  // Of a film; not every cloud looks at its colours.
  alpha?: true
  matrix?: 'bt601' | 'bt2020'
  hdr?: 'pq' | 'hlg'
}

// ---- Export and render ----

export interface FileExport {
  renderedOrgFileId: string
  mode: 'new' | 'replace'
  /** The file to overwrite, or null. */
  targetOrgFileId: string | null
  fileName: string
  folderId: string | null
  scopeType: string | null
  scopeId: string | null
  /** The suffix is the aspect key with "x" in place of ":". */
  variants?: { orgFileId: string; suffix: string }[]
}

export interface ExportedFile {
  orgFileId?: string
  fileName?: string
  variantFiles?: { orgFileId: string; fileName: string }[]
}

/** A connected account. */
export interface PublishAccount {
  id: string
  platform: string
  name: string
  /** "error" and "requires_reauth" mean that it can't be used. */
  healthStatus?: string
}

export interface PublishDestination {
  socialAccountId: string
  title?: string
  description?: string
  privacy?: string
  tags?: string[]
}

export interface PublishRequest {
  orgFileId: string
  destinations: PublishDestination[]
  /** A picture, the time of a frame, or both. */
  cover?: { dataBase64?: string; mimeType?: string; timestampMs?: number }
  requestId?: string
}

export interface PublishResult {
  socialAccountId: string
  ok?: boolean
  displayName?: string
  warning?: string | null
  error?: string | null
  externalUrl?: string | null
}

export type RenderJobStatus =
  'queued' | 'launching' | 'preparing' | 'rendering' | 'uploading' | 'done' | 'failed' | 'canceled'

export interface RenderJob {
  id: string
  status: RenderJobStatus
  /** 0 to 100. */
  progress?: number
  stage?: string | null
  queuePosition?: number | null
  createdAt?: string
  projectName?: string | null
  acknowledgedAt?: string | null
  orgFileId?: string | null
  streamPath?: string | null
  variants?: RenderJobVariant[] | null
  errorMessage?: string | null
  /** The length of the video. */
  outputSeconds?: number
}

/** The video in a further shape. */
export interface RenderJobVariant {
  aspectKey: string
  orgFileId: string
  streamPath?: string
}

export interface RenderJobRequest {
  /** The flattened composition with the output settings. */
  payload: object
  tier: 'normal'
  emailOnComplete: boolean
  projectName: string | null
  requestId?: string
}

/** Where the caller puts the overlay pictures before the job exists. */
export interface OverlaySlot {
  url: string
  key: string
  headers?: Record<string, string>
}

// ---- AI, templates, captions and voices ----

export interface AiGenerateRequest {
  kind: string
  prompt: string
  durationSeconds?: number
  aspectRatio?: string
  quality?: string
  resolution?: string
  /** An uploaded still to continue from. */
  seedOrgFileId?: string | null
  requestId?: string
}

export interface GeneratedMedia {
  orgFileId: string
  streamPath?: string
  mimeType?: string
  durationMs?: number
}

/** A place in a template that takes footage or words. */
export interface FillableSlot extends TemplateSlot {
  /** The shortest video that a media slot takes. */
  durationMs?: number
}

/** A finished edit to start from. */
export interface TemplateSummary {
  id: string
  /** Short and lasting. */
  slug: string
  name: string
  category: string
  width: number
  height: number
  durationMs: number
  /** Absent until the cloud has made it. */
  posterUrl?: string | null
  previewUrl?: string | null
  /** "draft" until it is published. */
  status: string
  slots: FillableSlot[]
}

export interface TemplateListing {
  org: TemplateSummary[]
  /** The platform's own, which all customers see. */
  catalog: TemplateSummary[]
  /** Whether this person manages the platform's own. */
  canPublishPlatform: boolean
}

export interface TemplateUse {
  intoFileId: string | null
  fills: Record<string, { orgFileId?: string; text?: string }>
}

/** How a person wants the open project as a template. */
export interface SaveTemplateRequest {
  name: string
  category: string
  slots: { clipId: string; kind: 'media' | 'text'; label: string }[]
  /** For all customers of the platform. */
  platform: boolean
}

export interface TemplateSave extends SaveTemplateRequest {
  fromFileId: string
}

/** A word as it was heard; `filler` for an "um" or "uh". */
interface HeardWord {
  text: string
  startMs: number
  endMs: number
  filler?: boolean
}

export interface CaptionAnswer {
  segments?: CaptionSegment[]
  words?: HeardWord[]
  analyzedStartMs?: number
  analyzedEndMs?: number
  language?: string
  /** Why nothing was found. */
  reason?: string
  /** Why not all of the sound could be listened to. */
  unheard?: string
}

/** What the cloud in use can do with speech, where that is less than everything. */
export interface CaptionAbilities {
  /** A program that has to be installed on this computer first. */
  missing?: string | null
  /** Codes of the languages it can listen to. */
  spokenLanguages?: string[]
  /** Codes of the languages it can translate into. */
  translations?: string[]
  findsFillers?: boolean
  /** The wording needs a person's eye. */
  isDraft?: boolean
}

export interface VoiceInfo {
  /** The provider, a colon and the voice. */
  id: string
  name: string
  gender?: string
  accent?: string
  language?: string
  tone?: string[]
  provider?: string
  /** Takes one of the catalogue's modes. */
  supportsMode?: boolean
}

/** A way of speaking. */
interface DeliveryMode {
  key: VoiceMode
  label: string
  hint?: string
}

export interface VoiceCatalog {
  voices?: VoiceInfo[]
  modes?: DeliveryMode[]
  speedRange?: { min: number; max: number }
}

export interface VoiceSampleRequest {
  voiceId: string
  mode?: string
  speed?: number
}

export interface VoiceScriptAnswer {
  lines?: { characterId: string; text: string; mode?: VoiceMode; startMs?: number }[]
}

export interface VoiceCleanupAnswer {
  orgFileId: string
  streamPath: string
  strength: 'light' | 'standard' | 'strong'
  noiseFloorBeforeDb?: number | null
  noiseFloorAfterDb?: number | null
}

export interface LookAnswer {
  color?: ColorGrade
  effects?: LookEffect[]
  note?: string
}

export interface FilledTemplate {
  composition: EditorComposition
  media?: (ProjectMedia | MediaItem)[]
}
