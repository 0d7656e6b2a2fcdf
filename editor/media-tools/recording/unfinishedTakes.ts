import type { KeptTake } from '../../../bridge/recording'
import { currentEditorShell } from '../../services/editorShell'
import { withLockOrSkip } from '../../services/project/pageLocks'
import { StoredList } from '../../services/project/storedList'
import type { TakeKind } from './recordingModes'

/** A take that is on the disk, or on its way there, and in no project yet. */
interface UnfinishedTake {
  takeId: string
  orgId: string
  mimeType: string
  kind: TakeKind
  hasAudio: boolean
}

type RecoveredTake = UnfinishedTake & { kept: KeptTake }

const stored = new StoredList(
  'tovu-mallo-takes-v1',
  (value: Partial<UnfinishedTake>): value is UnfinishedTake => typeof value.takeId === 'string',
)
const lockOf = (takeId: string) => `tovu-take:${takeId}`

/** Says of a take whether it got its place in a project. If not, the next project that opens takes it in. */
export type SettleTake = (isPlaced: boolean) => void

export function rememberTake(take: UnfinishedTake): SettleTake {
  stored.write([...stored.read(), take])
  let letGo = () => {}
  const settled = new Promise<void>(resolve => (letGo = resolve))
  void withLockOrSkip(lockOf(take.takeId), () => settled)
  return isPlaced => {
    if (isPlaced) forget(take.takeId)
    letGo()
  }
}

function forget(takeId: string): void {
  const takes = stored.read()
  if (takes.some(take => take.takeId === takeId)) stored.write(takes.filter(take => take.takeId !== takeId))
}

/** Brings back what was recorded when a page or the application died, or a project closed over a recording. */
export async function recoverTakes(
  orgId: string,
  /** Answers whether the take has its place in a project now. */
  adopt: (take: RecoveredTake) => Promise<boolean>,
): Promise<void> {
  const finish = currentEditorShell()?.finishTake
  if (!finish) return
  for (const take of stored.read().filter(known => known.orgId === orgId)) {
    await withLockOrSkip(lockOf(take.takeId), async () => {
      const kept = await finish(take.takeId)
      if (!kept || (await adopt({ ...take, kept }))) forget(take.takeId)
    })
  }
}
