import { computed, type ComputedRef, type Ref } from 'vue'
import type { EditorComposition, MediaItem } from '../../model/types'
import { useSharedState } from '../sharedState'
import type { SaveRight, TakenOver } from './saveRight'
import type {
  ExportSettings,
  LeaseHolder,
  OpenedProject,
  ProbeAnswer,
  ProjectVisibility,
} from '../videoEditorRecords'

/** An upload of media that the project's clips know by a placeholder id until it ends. */
export interface MediaTransfer {
  /** "pending-…" for uploads, "local:…" for media that is safe on this device meanwhile. */
  id: string
  name: string
  percent: number
  status: 'uploading' | 'done' | 'failed'
  error: string | null
  orgFileId?: string
}

/** A workspace file that is edited by itself. */
export interface FileTarget {
  orgFileId: string
  fileName: string
  folderId?: string | null
  scopeType?: string | null
  scopeId?: string | null
  readonly?: boolean
  linkedRecordLabel?: string | null
}

interface HeldElsewhere {
  fileId: string
  name: string | null
  holder: LeaseHolder
}

/** A project of which the cloud has only a damaged copy, and this device a good one. */
interface DamagedInCloud {
  fileId: string
  name: string
  savedAtMs: number
}

export interface ReadOnlySide {
  side: 'local' | 'cloud'
  savedAtMs: number
}

/** Everything the page shares about the project that its editor shows. */
export interface SessionState {
  open: Ref<boolean>
  /** "variant" is a post's media; such a session is never saved. */
  mode: Ref<'file' | 'variant' | 'project'>
  title: Ref<string>
  seedMedia: Ref<MediaItem[]>
  openStatus: Ref<string | null>
  openProgress: Ref<{ done: number; total: number } | null>
  openingName: Ref<string | null>
  mediaTransfers: Ref<MediaTransfer[]>
  /** The last finished upload; `mediaTransfers` holds them all. */
  mediaIdSwap: Ref<{ from: string; to: string } | null>
  mediaBroken: Ref<{ placeholderId: string; fileName: string; reason: string } | null>
  compositionSize: Ref<{ width: number; height: number; fps?: number } | null>
  original: Ref<ProbeAnswer | null>
  projectFileId: Ref<string | null>
  /** The vault key of a project that has no file id yet. */
  draftKey: Ref<string | null>
  projectName: Ref<string>
  visibility: Ref<ProjectVisibility>
  exportSettings: Ref<ExportSettings>
  variantTarget: Ref<unknown>
  fileTarget: Ref<FileTarget | null>
  defaultFolderId: Ref<string | null>
  defaultScopeType: Ref<string | null>
  defaultScopeId: Ref<string | null>
  saveError: Ref<string | null>
  restoredProject: Ref<OpenedProject | null>
  restoredComposition: Ref<EditorComposition | null>
  /** Media id to playable URL. */
  restoredMediaUrls: Ref<Record<string, string>>
  minimized: Ref<boolean>
  /** The editor mounts anew on the same project: `open` is false for a moment, and nothing is being closed. */
  reloading: Ref<boolean>
  saveState: Ref<'idle' | 'saving' | 'saved' | 'error'>
  savedAt: Ref<string | null>
  /** The content hash of the cloud copy that the edits are based on. */
  serverHash: Ref<string | null>
  serverUpdatedAt: Ref<string | null>
  /** Set by the project's saver alone. */
  saveRight: Ref<SaveRight>
  /** Another device has the project that is open here. */
  takenOver: ComputedRef<TakenOver | null>
  heldElsewhere: Ref<HeldElsewhere | null>
  damagedInCloud: Ref<DamagedInCloud | null>
  /** When the copy was saved that is shown because this device's newest one is damaged. */
  revisionShownMs: Ref<number | null>
  readOnly: Ref<ReadOnlySide | null>
  filesChangedSignal: Ref<number>
  sessionEpoch: Ref<number>
  /** When the first save failed since the last success. */
  serverBehindSince: Ref<number | null>
  vaultFailing: Ref<boolean>
  opening: ComputedRef<boolean>
  sourceFileForExport: ComputedRef<Required<FileTarget> | null>
}

export function sessionState(): SessionState {
  const shared = <T>(key: string, initial: T): Ref<T> => useSharedState<T>(`tovu-ve-${key}`, () => initial)
  const openStatus = shared<string | null>('open-status', null)
  const fileTarget = shared<FileTarget | null>('file', null)
  const saveRight = shared<SaveRight>('save-right', { is: 'saving' })
  return {
    open: shared('open', false),
    mode: shared<'file' | 'variant' | 'project'>('mode', 'file'),
    title: shared('title', 'Video editor'),
    seedMedia: shared<MediaItem[]>('seed', []),
    openStatus,
    openProgress: shared<{ done: number; total: number } | null>('open-progress', null),
    openingName: shared<string | null>('opening-name', null),
    mediaTransfers: shared<MediaTransfer[]>('media-transfers', []),
    mediaIdSwap: shared<{ from: string; to: string } | null>('media-swap', null),
    mediaBroken: shared<{ placeholderId: string; fileName: string; reason: string } | null>(
      'media-broken',
      null,
    ),
    compositionSize: shared<{ width: number; height: number; fps?: number } | null>('size', null),
    original: shared<ProbeAnswer | null>('original', null),
    projectFileId: shared<string | null>('project', null),
    draftKey: shared<string | null>('draftkey', null),
    projectName: shared('projectname', untitled),
    visibility: shared<ProjectVisibility>('visibility', 'org_only'),
    exportSettings: shared<ExportSettings>('settings', {}),
    variantTarget: shared<unknown>('variant', null),
    fileTarget,
    defaultFolderId: shared<string | null>('folder', null),
    defaultScopeType: shared<string | null>('scope-type', null),
    defaultScopeId: shared<string | null>('scope-id', null),
    saveError: shared<string | null>('save-error', null),
    restoredProject: shared<OpenedProject | null>('restored', null),
    restoredComposition: shared<EditorComposition | null>('restored-comp', null),
    restoredMediaUrls: shared<Record<string, string>>('restored-urls', {}),
    minimized: shared('minimized', false),
    reloading: shared('reloading', false),
    saveState: shared<'idle' | 'saving' | 'saved' | 'error'>('savestate', 'idle'),
    savedAt: shared<string | null>('savedat', null),
    serverHash: shared<string | null>('serverhash', null),
    serverUpdatedAt: shared<string | null>('serverupdated', null),
    saveRight,
    takenOver: computed(() => (saveRight.value.is === 'lost' ? saveRight.value.to : null)),
    heldElsewhere: shared<HeldElsewhere | null>('heldelsewhere', null),
    damagedInCloud: shared<DamagedInCloud | null>('damaged-in-cloud', null),
    revisionShownMs: shared<number | null>('revision-shown', null),
    readOnly: shared<ReadOnlySide | null>('readonly', null),
    filesChangedSignal: shared('fileschanged', 0),
    sessionEpoch: shared('session-epoch', 0),
    serverBehindSince: shared<number | null>('server-behind', null),
    vaultFailing: shared('vault-failing', false),
    opening: computed(() => openStatus.value !== null),
    sourceFileForExport: computed(() => {
      if (!fileTarget.value) return null
      const { orgFileId, fileName, folderId, scopeType, scopeId, readonly, linkedRecordLabel } =
        fileTarget.value
      return {
        orgFileId,
        fileName,
        folderId: folderId ?? null,
        scopeType: scopeType ?? null,
        scopeId: scopeId ?? null,
        readonly: readonly ?? false,
        linkedRecordLabel: linkedRecordLabel ?? null,
      }
    }),
  }
}

export const untitled = 'Untitled video'

/** Forgets the project; the open's progress, uploads and the page's counters stay. */
export function resetSessionState(state: SessionState): void {
  const nulled = [
    state.compositionSize,
    state.original,
    state.projectFileId,
    state.draftKey,
    state.variantTarget,
    state.fileTarget,
    state.defaultFolderId,
    state.defaultScopeType,
    state.defaultScopeId,
    state.restoredProject,
    state.restoredComposition,
    state.saveError,
    state.savedAt,
    state.serverHash,
    state.serverUpdatedAt,
    state.readOnly,
    state.revisionShownMs,
  ]
  for (const member of nulled) member.value = null
  state.seedMedia.value = []
  state.projectName.value = untitled
  state.visibility.value = 'org_only'
  state.exportSettings.value = {}
  state.restoredMediaUrls.value = {}
  state.minimized.value = false
  state.saveState.value = 'idle'
  state.saveRight.value = { is: 'saving' }
}
