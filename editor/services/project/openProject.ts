import { computed, ref, shallowRef, type ComputedRef, type Ref } from 'vue'
import type { EditorComposition, MediaItem } from '../../model/types'
import { currentEditorShell } from '../editorShell'
import type { ExportSettings, OpenedProject, ProbeAnswer, ProjectVisibility } from '../videoEditorRecords'
import { fileKey, newDraftKey, signedInPerson } from './keptKeys'
import type { SaveRight, TakenOver } from './saveRight'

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

export interface ReadOnlySide {
  side: 'local' | 'cloud'
  savedAtMs: number
}

/** A copy in the cloud, by the cloud's own marks. */
export interface CloudMark {
  contentHash: string | null
  updatedAt: string | null
}

/**
 * "reloading" is an open project whose editor is made anew around another composition; "closed" one that may still
 * have a last save to finish.
 */
export type ProjectPhase = 'opening' | 'open' | 'reloading' | 'closed'

export const untitled = 'Untitled video'

interface Beginning {
  orgId?: string | null
  /** Of a project that the cloud has. */
  fileId?: string | null
  /** Of one that it never got, and this device keeps. */
  draftKey?: string
  phase?: ProjectPhase
}

/**
 * One opening of a project: whose it is, which workspace it may be saved into, how far it is, and what its editor
 * shows. The next opening is another one, so whatever comes late for this project finds it, or nothing.
 */
export class OpenProject {
  readonly phase: Ref<ProjectPhase>
  /** Null until the first save of a project of this device creates its file. */
  readonly fileId: Ref<string | null>
  /** The cloud's copy that the edits are based on. */
  readonly basedOn = shallowRef<CloudMark>({ contentHash: null, updatedAt: null })
  /** Set by the project's saver alone. */
  readonly saveRight = shallowRef<SaveRight>({ is: 'saving' })
  readonly readOnly = ref<ReadOnlySide | null>(null)

  /** "variant" is a post's media; such a project is never saved. */
  readonly mode = ref<'file' | 'variant' | 'project'>('file')
  readonly title = ref('Video editor')
  readonly name = ref(untitled)
  /** The name before the one that was given here and is not saved yet; when null, the cloud's holds. */
  readonly renamedFrom = ref<string | null>(null)
  readonly visibility = ref<ProjectVisibility>('org_only')
  readonly exportSettings = ref<ExportSettings>({})
  readonly original = ref<ProbeAnswer | null>(null)
  readonly variantTarget = ref<unknown>(null)
  readonly fileTarget = ref<FileTarget | null>(null)
  readonly folderId = ref<string | null>(null)
  readonly scopeType = ref<string | null>(null)
  readonly scopeId = ref<string | null>(null)

  // What its editor begins with
  readonly seedMedia = shallowRef<MediaItem[]>([])
  readonly compositionSize = ref<{ width: number; height: number; fps?: number } | null>(null)
  readonly restoredProject = shallowRef<OpenedProject | null>(null)
  readonly restoredComposition = shallowRef<EditorComposition | null>(null)
  /** Media id to playable address. */
  readonly restoredMediaUrls = shallowRef<Record<string, string>>({})
  /** When the copy was saved that is shown because this device's newest one is damaged. */
  readonly revisionShownMs = ref<number | null>(null)

  // How its saving goes
  readonly saveState = ref<'idle' | 'saving' | 'saved' | 'error'>('idle')
  readonly savedAt = ref<string | null>(null)
  readonly saveError = ref<string | null>(null)
  /** When the first save failed since the last success. */
  readonly serverBehindSince = ref<number | null>(null)
  readonly vaultFailing = ref(false)

  readonly isOpen: ComputedRef<boolean>
  /** Another device has it. */
  readonly takenOver: ComputedRef<TakenOver | null>
  private readonly person = signedInPerson()
  private readonly draftKey: Ref<string>
  private readonly boundWorkspace: Ref<string | null>

  constructor({ orgId, fileId = null, draftKey, phase = 'opening' }: Beginning = {}) {
    this.phase = ref(phase)
    this.fileId = ref(fileId)
    this.boundWorkspace = ref(orgId ?? currentEditorShell()?.connection.orgId ?? null)
    this.draftKey = ref(draftKey ?? newDraftKey(this.workspace))
    this.isOpen = computed(() => this.phase.value === 'open' || this.phase.value === 'reloading')
    this.takenOver = computed(() => (this.saveRight.value.is === 'lost' ? this.saveRight.value.to : null))
  }

  /** The only one that it is ever saved into. */
  get workspace(): string | null {
    return this.boundWorkspace.value
  }

  /** A host without a workspace of its own names it with the first save. */
  belongsTo(orgId: string): boolean {
    this.boundWorkspace.value ??= orgId
    return this.boundWorkspace.value === orgId
  }

  /** The vault knows a project by its file id, and by a name of this device's own until it has one. */
  get vaultKey(): string {
    return this.fileId.value ? fileKey(this.fileId.value, this.person) : this.draftKey.value
  }

  /** Its file is no more. The key is a new one, for what is known of the former ones concerns that file. */
  becomeDraft(): void {
    this.draftKey.value = newDraftKey(this.workspace, 'draft-again-')
    this.fileId.value = null
    this.basedOn.value = { contentHash: null, updatedAt: null }
    this.renamedFrom.value ??= this.name.value
  }

  rename(name: string): void {
    this.renamedFrom.value ??= this.name.value
    this.name.value = name
  }

  /** It may have been renamed elsewhere. */
  takeCloudName(name: string | undefined): void {
    if (name && this.renamedFrom.value === null) this.name.value = this.title.value = name
  }

  /** Whoever signs in after its person neither saves it nor is told of it. */
  isOfSignedIn(): boolean {
    return this.person === signedInPerson()
  }
}
