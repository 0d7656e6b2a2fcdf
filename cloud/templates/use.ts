/*
 * Turns a stored template into a composition for one project, together with records of the media
 * it refers to. The files chosen for the slots are looked up first; then the ids of missing
 * template files are exchanged for those of copies while the composition is still text; only after
 * that is it parsed and are files and words put into its clips. The result is handed back to the
 * caller rather than saved here.
 */
import type { Cloud } from '../cloud'
import { type FileRow, findFile, liveFile } from '../files/records'
import { bundleOf } from '../files/bin'
import { factsOf } from '../media/facts'
import { mediaRefsOf, readDocument } from '../projects/document'
import { copyInto, mediaRecord } from '../projects/open'
import { Refusal } from '../refusal'
import type { TemplateClip, TemplateComposition } from './holes'
import { mediaOfTemplate, type TemplateRow } from './records'

/**
 * What one slot is to hold; fills are keyed by the slot's key. A file wins over text when both are
 * given, and a fill with neither leaves the slot open.
 */
export interface Fill {
  orgFileId?: string | null
  text?: string | null
}

/** The template as a composition for a project of the workspace, with every file it needs lying there. */
export async function fillTemplate(
  cloud: Cloud,
  template: Pick<TemplateRow, 'id' | 'composition'>,
  into: FileRow,
  fills: Record<string, Fill>,
) {
  const { workspaceId } = into
  const { cloudSync } = (await readDocument(cloud, into)).composition
  // This comes before withMedia so that a refused file ends the request before any copy is made.
  const chosen = await chosenFiles(cloud, workspaceId, fills)
  const composition = JSON.parse(await withMedia(cloud, template, into)) as TemplateComposition
  composition.clips = composition.clips.map(clip => {
    const key = clip.slot?.key ?? ''
    const file = chosen.get(key)
    if (file) return withFile(clip, file)
    // hasOwn keeps names inherited from Object.prototype from counting as fills. Words that are
    // only spaces trim to nothing and leave the slot open, and text sent for a media slot is
    // ignored.
    const text = Object.hasOwn(fills, key) && fills[key]?.text?.trim()
    return text && clip.slot?.kind === 'text' ? withWords(clip, text) : clip
  })
  composition.cloudSync = cloudSync === true // where its media lives is the project's own choice
  // Collected after the clips are filled, so the list covers chosen files and copies alike.
  const media = mediaRefsOf(composition).map(ref =>
    mediaRecord(ref, findFile(cloud, workspaceId, ref.orgFileId)),
  )
  return { composition, media }
}

/** The stored composition, which names files that are there: the originals or, where they are gone, copies. */
async function withMedia(
  cloud: Cloud,
  template: Pick<TemplateRow, 'id' | 'composition'>,
  into: FileRow,
): Promise<string> {
  // Copies go into the project's own bundle, or beside the project when it has none.
  const folderId = bundleOf(cloud, into.workspaceId, into.id)?.id ?? into.folderId
  let text = template.composition
  for (const source of mediaOfTemplate(cloud, template)) {
    if (findFile(cloud, into.workspaceId, source.fileId)) continue
    const copy = await copyInto(cloud, into.workspaceId, source, { folderId })
    // Replacing in the text reaches each place that names the id, also inside a longer value:
    // "music:" plus the old id becomes "music:" plus the new one.
    text = text.replaceAll(source.fileId, copy.id)
  }
  return text
}

/**
 * A chosen file and its length, which is null when it couldn't be read.
 */
interface ChosenFile {
  file: FileRow
  durationMs: number | null
}

async function chosenFiles(cloud: Cloud, workspaceId: string, fills: Record<string, Fill>) {
  const chosen = new Map<string, ChosenFile>()
  for (const [key, { orgFileId }] of Object.entries(fills)) {
    // No entry is made for a fill without a file, so its text gets its turn.
    if (!orgFileId) continue
    const file = liveFile(cloud, workspaceId, orgFileId)
    const facts = await factsOf(cloud, file).catch(() => null) // then its length is unknown, which is no obstacle
    chosen.set(key, { file, durationMs: facts?.durationMs ?? null })
  }
  return chosen
}

/**
 * Leaving the slot out of the result is what marks the clip as filled. A 2000 ms video for a 3000
 * ms clip is refused with "3.0s"; a file of unknown length is let through.
 */
function withFile({ slot, ...clip }: TemplateClip, { file, durationMs }: ChosenFile): TemplateClip {
  const isStill = file.mimeType.startsWith('image/')
  if (!isStill && durationMs && durationMs < clip.durationMs) {
    const seconds = (clip.durationMs / 1000).toFixed(1)
    throw new Refusal(422, `“${slot?.label ?? 'That slot'}” needs a clip at least ${seconds}s long.`)
  }
  // A still can be shown for as long as one likes, so it gets the largest safe integer as its
  // length. An unknown length adds no field.
  const srcDurationMs = isStill ? Number.MAX_SAFE_INTEGER : durationMs
  return {
    ...(clip as TemplateClip),
    orgFileId: file.id,
    mimeType: file.mimeType,
    label: file.displayName,
    ...(srcDurationMs && { srcDurationMs }),
  }
}

/** The words of a caption were timed one by one; new ones are not. */
function withWords({ slot: _, ...clip }: TemplateClip, content: string): TemplateClip {
  const { captionAnim: _timed, ...look } = clip.text ?? {}
  return { ...(clip as TemplateClip), text: { ...look, content } }
}
