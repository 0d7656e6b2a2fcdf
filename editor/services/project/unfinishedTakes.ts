import type { KeptTake, TakeKind } from '../../../bridge/recording'
import type { MediaItem } from '../../model/types'
import { currentEditorShell } from '../editorShell'
import { journalRealId } from './journal/uploadJournal'
import { placeKey } from './keptKeys'
import { withLock, withLockOrSkip } from './pageLocks'
import { StoredList } from './storedList'

/** A recording that is on the disk, or on its way there, and that no saved copy of its project names yet. */
interface UnfinishedTake {
  takeId: string
  orgId: string
  /** The vault's key of the project that it was made in; without one, the workspace's, whose next project gets it. */
  project?: string
  mimeType: string
  kind: TakeKind
  hasAudio: boolean
  /** The voice block that it is spoken for. */
  voiceClipId?: string
  /** What it is among the project's media. */
  media?: MediaItem
}

const stored = new StoredList(
  'tovu-mallo-takes-v1',
  (value: Partial<UnfinishedTake>): value is UnfinishedTake => typeof value.takeId === 'string',
)
const lockOf = (takeId: string) => `tovu-take:${takeId}`

export const isUnfinishedTake = (takeId: string) => stored.read().some(take => take.takeId === takeId)

/** Says what became of a take: the project's media, nothing that is wanted, or not known yet. */
export type SettleTake = (became: MediaItem | 'unwanted' | 'unknown') => void

export function rememberTake(take: UnfinishedTake): SettleTake {
  stored.write([...stored.read(), take])
  let letGo = () => {}
  const settled = new Promise<void>(resolve => (letGo = resolve))
  void withLockOrSkip(lockOf(take.takeId), () => settled)
  return became => {
    if (became === 'unwanted') forget(take.takeId)
    else if (became !== 'unknown') {
      change(take.takeId, { media: became })
      forgetEarlierTakes(take)
    }
    letGo()
  }
}

/** Of a window that never showed anything there is only sound. */
export const asItCame = (mimeType: string, { kind }: KeptTake) => ({
  kind,
  mimeType: kind === 'audio' ? mimeType.replace(/^video/, 'audio') : mimeType,
})

function forget(takeId: string): void {
  const takes = stored.read()
  if (isUnfinishedTake(takeId)) stored.write(takes.filter(take => take.takeId !== takeId))
}

/** A voice block has only the last take that was spoken for it. */
function forgetEarlierTakes({ takeId, voiceClipId }: UnfinishedTake): void {
  const takes = stored.read()
  const project = takes.find(take => take.takeId === takeId)?.project
  const isEarlier = (take: UnfinishedTake) =>
    take.takeId !== takeId && take.voiceClipId === voiceClipId && take.project === project
  if (voiceClipId && takes.some(isEarlier)) stored.write(takes.filter(take => !isEarlier(take)))
}

function change(takeId: string, fields: Partial<UnfinishedTake>): void {
  stored.write(stored.read().map(take => (take.takeId === takeId ? { ...take, ...fields } : take)))
}

/** The project is known by another key from now on. */
export function moveTakes(fromProject: string, toProject: string): void {
  for (const { takeId, project } of stored.read())
    if (project === fromProject) change(takeId, { project: toProject })
}

/** This was saved of the project. Takes that it names are safe. */
export function forgetTakesNamedIn(project: string, saved: () => string): void {
  const takes = stored.read().filter(take => take.project === project && take.media)
  if (takes.length === 0) return
  const text = saved()
  for (const { takeId, media } of takes) {
    const ids = [media?.orgFileId, journalRealId(takeId)]
    if (ids.some(id => id && text.includes(id))) forget(takeId)
  }
}

export interface RecoveredTake {
  media: MediaItem
  voiceClipId?: string
}

/**
 * Brings back the project's recordings that were cut off: the page or the application died, it was closed over a
 * recording, or the copy that had them gave way to another.
 */
export async function recoverTakes(
  project: string,
  orgId: string,
  /** Makes media of a take. */
  adopt: (take: UnfinishedTake & { kept: KeptTake }) => Promise<MediaItem>,
): Promise<RecoveredTake[]> {
  const finish = currentEditorShell()?.finishTake
  if (!finish) return []
  // An editor that gave way to another copy of the project may still be at it; what it brings back is wanted here too.
  return withLock(`tovu-recovery:${project}`, async () => {
    const recovered: RecoveredTake[] = []
    const isOfProject = (take: UnfinishedTake) =>
      take.project ? [project, placeKey(orgId)].includes(take.project) : take.orgId === orgId
    for (const { takeId, voiceClipId } of stored.read().filter(isOfProject)) {
      // A voice ends with the panel that it was recorded in: it is there in a moment.
      const whenFree = voiceClipId ? withLock : withLockOrSkip
      await whenFree(lockOf(takeId), async () => {
        const take = stored.read().find(known => known.takeId === takeId)
        if (!take || !isOfProject(take)) return // another window may have been first
        if (take.media) {
          const orgFileId = journalRealId(takeId) ?? take.media.orgFileId
          return recovered.push({ media: { ...take.media, orgFileId }, voiceClipId })
        }
        const kept = await finish(takeId, take.kind)
        if (!kept) return forget(takeId)
        const media = await adopt({ ...take, ...asItCame(take.mimeType, kept), kept })
        change(takeId, { project, media })
        recovered.push({ media, voiceClipId })
      })
    }
    return recovered
  })
}
