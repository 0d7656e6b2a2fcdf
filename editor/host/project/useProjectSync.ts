import { computed, shallowRef, watch } from 'vue'
import type { EditorComposition } from '../../model/types'
import { canonicalJson } from '../../services/project/canonicalJson'
import { compositionStats, describeCompositionChange } from '../../services/project/compositionStats'
import { compareSyncState } from '../../services/project/syncVerdict'
import { useEditorSession } from '../../services/project/useEditorSession'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { Notify } from '../../workspace/editorToast'
import type { ProjectSaving } from './useProjectSaving'

/** The cloud's side of a project. */
interface CloudCopy {
  composition: EditorComposition | null
  hash: string | null
  updatedAt: string | null
}

/** Two copies of the open project, of which a person has to choose one. */
export interface RecoveryOffer {
  verdict: 'local-ahead' | 'diverged'
  savedAtMs: number
  /** This device's copy; null when it is the one that the editor shows. */
  held: EditorComposition | null
  cloud: CloudCopy
}

export type ProjectSync = ReturnType<typeof useProjectSync>

/** Keeps the copies of the open project on this device and in the cloud from replacing each other unasked. */
export function useProjectSync(saving: ProjectSaving, notify: Notify) {
  const session = useEditorSession()
  const offer = shallowRef<RecoveryOffer | null>(null)

  /** The open project, if the cloud knows it. */
  function here() {
    const orgId = saving.workspace.value
    const fileId = session.projectFileId.value
    return orgId && fileId ? { orgId, fileId, name: session.projectName.value } : null
  }

  const heldOf = ({ held }: RecoveryOffer) => held ?? saving.currentSavePayload().composition

  const summary = computed(() => {
    if (!offer.value) return null
    const { savedAtMs, cloud } = offer.value
    const mine = compositionStats(heldOf(offer.value))
    const theirs = compositionStats(cloud.composition)
    const difference = describeCompositionChange(mine, theirs)
    const cloudAt = cloud.updatedAt ? new Date(cloud.updatedAt) : null
    return { mine, theirs, difference, localAt: new Date(savedAtMs), cloudAt }
  })

  // ---- Finding out ----

  /** An earlier run may have left work in the vault that never reached the cloud. */
  async function checkVault(): Promise<void> {
    if (!here()) return
    const { restoredComposition, serverHash, serverUpdatedAt } = session
    const cloud = {
      composition: restoredComposition.value,
      hash: serverHash.value,
      updatedAt: serverUpdatedAt.value,
    }
    const key = session.vaultKey()
    const goOnSaving = session.holdSaving()
    const copy = await session.readVaultCopy()
    if (!copy || !session.open.value || session.vaultKey() !== key) return goOnSaving()
    const verdict = compareSyncState({
      heldComposition: copy.payload.composition,
      heldLocalHash: copy.localHash,
      heldSavedAtMs: copy.savedAtMs,
      mark: copy.mark,
      serverHash: cloud.hash,
      serverUpdatedAt: cloud.updatedAt,
      seededComposition: cloud.composition,
    })
    if (verdict !== 'local-ahead' && verdict !== 'diverged') return goOnSaving()
    offer.value = { verdict, savedAtMs: copy.savedAtMs, held: copy.payload.composition, cloud }
  }

  /** Another device saved: an editor without edits of its own takes that up. */
  async function refreshFromCloud(): Promise<void> {
    const project = here()
    if (!project || session.hasUnsyncedWork() || session.takenOver.value || offer.value) return
    const before = session.serverHash.value
    const { orgId, fileId, name } = project
    const error = await session.openProject(orgId, fileId, name, { refresh: true })
    if (error) return notify(error, 'error')
    if (session.serverHash.value === before) return
    notify('Updated with changes saved on another device', 'info')
    await checkVault() // an edit may have come in at the last moment
  }

  /** Saving has stopped because the cloud's copy may have moved on. Goes on when nothing is at stake, else asks. */
  async function settleWithCloud(): Promise<void> {
    const project = here()
    if (!project || offer.value?.held) return // a person is being asked already
    const { data, error } = await VideoEditorApi.openProject(project.orgId, project.fileId)
    if (here()?.fileId !== project.fileId) return
    if (!data) {
      const why = error || 'the server did not answer'
      return notify(`Couldn't compare with the cloud's copy — ${why}. Save to try again.`, 'error')
    }
    const cloud = {
      composition: data.composition ?? null,
      hash: data.contentHash ?? null,
      updatedAt: data.updatedAt ?? null,
    }
    const mine = saving.currentSavePayload().composition
    const isSame = canonicalJson(cloud.composition) === canonicalJson(mine)
    if (isSame || cloud.hash === session.serverHash.value) return carryOnFrom(cloud)
    if (!session.hasUnsyncedWork() || session.isConfirmed(mine)) return takeCloudCopy()
    offer.value = { verdict: 'diverged', savedAtMs: Date.now(), held: null, cloud }
  }
  watch(session.staleWrite, stale => {
    if (stale) void settleWithCloud()
  })

  // ---- Settling it ----

  /** The editor's copy replaces the cloud's, which is known. */
  async function carryOnFrom({ hash, updatedAt }: CloudCopy): Promise<void> {
    session.serverHash.value = hash
    session.serverUpdatedAt.value = updatedAt
    session.resumeSaving()
    await saving.saveNow()
  }

  async function takeCloudCopy(): Promise<void> {
    const project = here()
    if (!project) return
    const { orgId, fileId, name } = project
    const error = await session.openProject(orgId, fileId, name, { refresh: 'discard' })
    if (error) notify(error, 'error')
  }

  function takeOffer(): RecoveryOffer | null {
    const taken = offer.value
    offer.value = null
    return taken
  }

  async function keepThisDevicesCopy(): Promise<void> {
    const taken = takeOffer()
    if (!taken || !saving.workspace.value) return
    if (taken.held) await session.reloadWith(saving.workspace.value, taken.held)
    await carryOnFrom(taken.cloud)
  }

  async function keepCloudVersion(): Promise<void> {
    const taken = takeOffer()
    if (!taken) return
    if (taken.held) session.resumeSaving()
    else await takeCloudCopy()
  }

  return {
    ...{ offer, summary, here, heldOf, takeOffer },
    ...{ checkVault, refreshFromCloud, settleWithCloud, keepThisDevicesCopy, keepCloudVersion },
  }
}
