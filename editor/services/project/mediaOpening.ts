/*
 * Opens the editor on a media file, a variant or an empty canvas. Both media routes first probe
 * and fetch the source, then leave the open project and build a new one with the media as its
 * seed. A token from the progress object tells them after each wait whether another open has
 * overtaken them. A project is shown only once its fields are filled in.
 */
import type { MediaItem } from '../../model/types'
import { useEditorMedia } from '../editorMedia'
import { VideoEditorApi } from '../videoEditorApi'
import type { ProbeAnswer } from '../videoEditorRecords'
import type { CurrentProject } from './currentProject'
import type { OpenProgress } from './openProgress'
import { type FileTarget, OpenProject } from './openProject'
import { withoutExtension } from './projectFiles'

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
    private readonly current: CurrentProject,
    private readonly progress: OpenProgress,
  ) {}

  async openForFile({ orgId, file, media, folderId }: OpenFileRequest): Promise<void> {
    const project = await this.startFromMedia(orgId, media)
    if (!project) return
    // The title keeps the extension and the project's name drops it: "clip.mp4" gives the name
    // "clip".
    project.title.value = file.fileName
    project.name.value = withoutExtension(file.fileName)
    project.fileTarget.value = file
    // The caller's folder wins over the file's own; without either it is null.
    project.folderId.value = folderId ?? file.folderId ?? null
    project.scopeType.value = file.scopeType ?? null
    project.scopeId.value = file.scopeId ?? null
    this.current.show(project)
  }

  async openForVariant({ orgId, title, target, media }: OpenVariantRequest): Promise<void> {
    const project = await this.startFromMedia(orgId, media)
    if (!project) return
    project.mode.value = 'variant'
    project.title.value = title
    project.variantTarget.value = target
    this.current.show(project)
  }

  /** Leave the open project first. */
  openBlank(request: OpenBlankRequest): void {
    const { projectName, width, height, fps } = request
    // An open from media may still be under way; it is called off before the blank project takes
    // its place.
    this.progress.cancel()
    const project = new OpenProject()
    project.mode.value = 'project'
    project.title.value = project.name.value = projectName
    project.folderId.value = request.folderId ?? null
    project.scopeType.value = request.scopeType ?? null
    project.scopeId.value = request.scopeId ?? null
    project.compositionSize.value = { width, height, fps }
    project.seedMedia.value = request.seedMedia ?? []
    this.current.show(project)
  }

  /** Null when another open overtook this one. */
  private async startFromMedia(orgId: string, media: SourceMedia): Promise<OpenProject | null> {
    const token = this.progress.begin(null)
    const { srcUrl, mimeType = 'video/mp4', orgFileId: fileId } = media
    // Both run at once, and neither failure stops the opening: a failed probe gives null, and a
    // failed stream falls back to the source URL below.
    const [probe, url] = await Promise.all([
      probeSource(orgId, fileId),
      useEditorMedia()
        .streamToBlob(srcUrl, { orgId, fileId, mimeType })
        .catch(() => null),
    ])
    // Checked before leaving, since an overtaken open would otherwise close the project that the
    // newer one has shown.
    if (this.progress.isSuperseded(token)) return null
    await this.current.leave()
    // Leaving takes time as well, so another open may have started in the meantime.
    if (this.progress.isSuperseded(token)) return null
    const project = new OpenProject({ orgId })
    applySourceProbe(project, probe)
    // The probed length wins over the one the media came with, which serves when the probe has
    // none.
    const durationMs = probe?.durationMs ?? media.durationMs
    project.seedMedia.value = [{ ...media, mimeType, srcUrl: url ?? srcUrl, durationMs }]
    return project
  }
}

/** A source that can't be probed leaves the canvas as it is. */
function applySourceProbe(project: OpenProject, probe: ProbeAnswer | null): void {
  project.original.value = probe
  if (!probe) return
  const { width, height, fps } = probe
  // Both sides must be known and above 0, or the canvas keeps its size. A null frame rate becomes
  // undefined.
  if (width && height) project.compositionSize.value = { width, height, fps: fps ?? undefined }
}

/**
 * A rejected request and an answer without data both end as null, so callers need to handle just
 * one case.
 */
export async function probeSource(orgId: string, fileId: string): Promise<ProbeAnswer | null> {
  return (await VideoEditorApi.probe(orgId, fileId).catch(() => null))?.data ?? null
}
