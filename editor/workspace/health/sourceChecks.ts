import { localMediaUrl } from '../../model/media'
import { currentEditorShell } from '../../services/editorShell'
import { playableUrl } from '../../services/mediaAddress'
import type { EditorContext } from '../editorContext'
import { inOrder } from '../inOrder'

/** A source on this device that may have moved. */
interface LocalSource {
  id: string
  url: string
  name: string
}

/** Marks cloud files that have no source at all, and clears the marks of those found again. */
export function checkCloudSources({ comp, shelf, props }: EditorContext): void {
  for (const { orgFileId, srcUrl } of shelf.items.value) {
    const isLost = !srcUrl && !localMediaUrl(orgFileId) && !props.mediaUrls?.[orgFileId]
    if (isLost) shelf.note(orgFileId, { missing: true })
  }
  for (const { sourceType, orgFileId, srcUrl, unresolved, label } of [...comp.composition.clips]) {
    if (sourceType !== 'file' || !orgFileId) continue
    const found = props.mediaUrls?.[orgFileId]
    if (unresolved && found) comp.restoreSource(orgFileId, found)
    else if (!unresolved && !srcUrl) {
      comp.markUnresolved(orgFileId, { fileName: label || 'A clip', reason: 'missing' })
    }
  }
}

/** Few, since all media shares the browser's six connections and the stage comes first. */
const PROBED_AT_ONCE = 2

/** Looks for every source of this device, and marks those that are gone. */
export async function probeLocalSources(editor: EditorContext): Promise<void> {
  const probe = async (source: LocalSource) => ({ source, isThere: await isReachable(source.url) })
  for await (const { source, isThere } of inOrder(localSources(editor), probe, PROBED_AT_ONCE)) {
    if (!editor.props.modelValue) return // what is left to ask would only be in the way of the next project
    if (isThere) restore(editor, source)
    else if (!(await relinkAnimationClip(editor, source.id))) markMissing(editor, source)
  }
}

/**
 * A cloud file can still carry the address of the copy that this device had of it: where the cloud gave none,
 * that copy must prove itself too.
 */
function localSources({ comp, shelf }: EditorContext): LocalSource[] {
  const found = new Map<string, LocalSource>()
  function note(id: string | undefined, srcUrl: string | undefined, name: string): void {
    if (!id || found.has(id)) return
    const url = localMediaUrl(id) ?? (srcUrl?.startsWith('tovu-local:') ? srcUrl : null)
    if (url) found.set(id, { id, url, name })
  }
  for (const { sourceType, orgFileId, srcUrl, label } of comp.composition.clips) {
    if (sourceType === 'file') note(orgFileId, srcUrl, label || 'A clip')
  }
  for (const { orgFileId, srcUrl, label } of shelf.items.value) note(orgFileId, srcUrl, label || 'A file')
  return [...found.values()]
}

function restore({ comp, shelf }: EditorContext, { id, url }: LocalSource): void {
  comp.restoreSource(id, url)
  if (shelf.items.value.some(item => item.orgFileId === id && item.missing))
    shelf.note(id, { missing: false })
}

function markMissing({ comp, shelf }: EditorContext, { id, name }: LocalSource): void {
  comp.markUnresolved(id, { fileName: name, reason: 'missing' })
  shelf.note(id, { missing: true })
}

async function isReachable(url: string): Promise<boolean> {
  try {
    const answer = await fetch(playableUrl(url), { headers: { Range: 'bytes=0-0' } })
    void answer.body?.cancel()
    return answer.ok
  } catch {
    return false
  }
}

/** A rendered animation that moved is found by its clip. */
async function relinkAnimationClip({ comp, shelf }: EditorContext, fileId: string): Promise<boolean> {
  const clip = comp.composition.clips.find(({ orgFileId, animate }) => orgFileId === fileId && animate)
  const relink = currentEditorShell()?.relinkAnimation
  if (!clip || !relink) return false
  const file = await relink(clip.id).catch(() => null)
  if (!file) return false
  const { id, url, mimeType } = file
  shelf.swapId(fileId, `local:${id}`)
  return comp.relinkSource(fileId, { orgFileId: `local:${id}`, srcUrl: url, mimeType })
}
