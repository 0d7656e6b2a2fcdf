import { shallowRef, watch } from 'vue'
import { localMediaUrl } from '../../model/media'
import { clockLabel } from '../../model/time'
import { isPlaceholderLocalId } from '../../services/project/journal/stash'
import { journalRealId } from '../../services/project/journal/uploadJournal'
import type { EditorContext } from '../editorContext'

export interface AttentionEntry {
  clipId: string
  label: string
  /** Where the clip begins, as people read it. */
  at: string
  /** "stand-in": the file was never saved outside the page that brought it. */
  kind: 'stand-in' | 'missing' | 'animation'
}

/** Keeps the project's media ids true while uploads end, and tells which clips need a person. */
export function useMediaHealth({ comp, shelf, props }: EditorContext) {
  /** Null while the notice is closed. */
  const attention = shallowRef<AttentionEntry[] | null>(null)
  /** Uploads whose outcome the open project has. */
  let applied = new Set<string>()

  function adoptFileId(from: string, to: string): void {
    comp.swapMediaId(from, to)
    shelf.swapId(from, to)
    const broken = comp.composition.clips.find(
      ({ orgFileId, unresolved }) => orgFileId === to && unresolved?.reason === 'upload-failed',
    )
    if (broken?.srcUrl) comp.restoreSource(to, broken.srcUrl) // a later try succeeded
  }

  /** All finished uploads, not only the latest: two may end before anyone looks. */
  function applyTransfers(): void {
    for (const { id, name, error, status, orgFileId } of props.transfers ?? []) {
      const outcome = `${id} ${status}`
      if (applied.has(outcome)) continue
      if (status === 'done' && orgFileId) adoptFileId(id, orgFileId)
      else if (status === 'failed' && error && !localMediaUrl(id)) {
        comp.markUnresolved(id, { fileName: name, reason: 'upload-failed' })
      } else continue
      applied.add(outcome)
    }
  }
  watch(() => props.transfers, applyTransfers)
  watch(
    () => props.mediaIdSwap,
    swap => swap && adoptFileId(swap.from, swap.to),
  )

  /** For a project that was just put into the store. */
  function applyKnownUploads(): void {
    applied = new Set()
    applyTransfers()
    const { clips } = comp.composition
    const takeIds = clips.map(({ voice }) => voice?.recordingOrgFileId)
    const mediaIds = [...clips, ...shelf.items.value].map(({ orgFileId }) => orgFileId)
    for (const orgFileId of [...takeIds, ...mediaIds]) {
      if (!orgFileId) continue
      const grantId = /^local:([^:]+)$/.exec(orgFileId)?.[1]
      const realId = grantId && journalRealId(grantId)
      if (realId) adoptFileId(orgFileId, realId)
    }
  }

  function clipsInNeed(): AttentionEntry[] {
    return comp.composition.clips.flatMap(({ id, label, startMs, orgFileId, unresolved, animate }) => {
      const isStandIn = isPlaceholderLocalId(orgFileId ?? '')
      if (!isStandIn && !unresolved) return []
      const lost = animate ? 'animation' : 'missing'
      const kind: AttentionEntry['kind'] = isStandIn ? 'stand-in' : lost
      return [{ clipId: id, label: label || 'Clip', at: clockLabel(startMs), kind }]
    })
  }

  function listClipsInNeed(): void {
    const entries = clipsInNeed()
    attention.value = entries.length > 0 ? entries : null
  }

  // A file that the last session missed can be back, which shows only once it has been looked for.
  watch(
    () => attention.value && new Set(clipsInNeed().map(({ clipId }) => clipId)),
    inNeed => {
      const left = attention.value?.filter(({ clipId }) => inNeed?.has(clipId)) ?? []
      if (left.length === 0) attention.value = null
      else if (left.length !== attention.value?.length) attention.value = left
    },
  )

  const hasUnsavedMedia = () =>
    comp.composition.clips.some(({ orgFileId }) => isPlaceholderLocalId(orgFileId ?? ''))

  return { attention, adoptFileId, applyKnownUploads, listClipsInNeed, hasUnsavedMedia }
}
