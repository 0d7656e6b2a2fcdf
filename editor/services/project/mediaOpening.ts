import type { MediaItem } from '../../model/types'
import { useEditorMedia } from '../editorMedia'
import { VideoEditorApi } from '../videoEditorApi'
import type { ProbeAnswer } from '../videoEditorRecords'
import type { CurrentProject } from './currentProject'
import type { OpenProgress } from './openProgress'
import { withoutExtension } from './projectFiles'
import type { FileTarget, SessionState } from './sessionState'

/** Media to start from; its kind may be unknown. */
type SourceMedia = Omit<MediaItem, 'mimeType'> & { mimeType?: string }

interface OpenFileRequest {
  orgId: string
  file: FileTarget
  media: SourceMedia
  folderId?: string | null
}

interface OpenVariantRequest {
  orgId: string
  title: string
  target: unknown
  media: SourceMedia
}

export interface OpenBlankRequest {
  projectName: string
  width: number
  height: number
  fps: number
  seedMedia?: MediaItem[]
  folderId?: string | null
  scopeType?: string | null
  scopeId?: string | null
}

/** Opens editors that start from media, or from nothing, in place of a saved project. */
export class MediaOpening {
  constructor(
    private readonly state: SessionState,
    private readonly current: CurrentProject,
    private readonly progress: OpenProgress,
  ) {}

  async openForFile({ orgId, file, media, folderId }: OpenFileRequest): Promise<void> {
    if (!(await this.startFromMedia(orgId, media))) return
    const { state } = this
    state.mode.value = 'file'
    state.title.value = file.fileName
    state.projectName.value = withoutExtension(file.fileName)
    state.fileTarget.value = file
    state.defaultFolderId.value = folderId ?? file.folderId ?? null
    state.defaultScopeType.value = file.scopeType ?? null
    state.defaultScopeId.value = file.scopeId ?? null
    state.open.value = true
  }

  async openForVariant({ orgId, title, target, media }: OpenVariantRequest): Promise<void> {
    if (!(await this.startFromMedia(orgId, media))) return
    this.state.mode.value = 'variant'
    this.state.title.value = title
    this.state.variantTarget.value = target
    this.state.open.value = true
  }

  /** Leave the open project first. */
  openBlank(request: OpenBlankRequest): void {
    const { projectName, width, height, fps } = request
    const { state } = this
    this.progress.cancel()
    this.current.reset()
    state.mode.value = 'project'
    state.title.value = state.projectName.value = projectName
    state.defaultFolderId.value = request.folderId ?? null
    state.defaultScopeType.value = request.scopeType ?? null
    state.defaultScopeId.value = request.scopeId ?? null
    state.compositionSize.value = { width, height, fps }
    state.seedMedia.value = request.seedMedia ?? []
    state.open.value = true
  }

  /** False when another open overtook this one. */
  private async startFromMedia(orgId: string, media: SourceMedia): Promise<boolean> {
    const token = this.progress.begin(null)
    const { srcUrl, mimeType = 'video/mp4', orgFileId: fileId } = media
    const [probe, url] = await Promise.all([
      probeSource(orgId, fileId),
      useEditorMedia()
        .streamToBlob(srcUrl, { orgId, fileId, mimeType })
        .catch(() => null),
    ])
    if (this.progress.isSuperseded(token)) return false
    await this.current.leave()
    if (this.progress.isSuperseded(token)) return false
    this.current.reset()
    this.applySourceProbe(probe)
    const durationMs = probe?.durationMs ?? media.durationMs
    this.state.seedMedia.value = [{ ...media, mimeType, srcUrl: url ?? srcUrl, durationMs }]
    return true
  }

  /** A source that can't be probed leaves the canvas as it is. */
  private applySourceProbe(probe: ProbeAnswer | null): void {
    const { state } = this
    state.original.value = probe
    if (!probe) return
    const { width, height, fps } = probe
    if (width && height) state.compositionSize.value = { width, height, fps: fps ?? undefined }
  }
}

export async function probeSource(orgId: string, fileId: string): Promise<ProbeAnswer | null> {
  return (await VideoEditorApi.probe(orgId, fileId).catch(() => null))?.data ?? null
}
