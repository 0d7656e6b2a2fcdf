import { computed, ref, watch } from 'vue'
import { backoffDelay } from '../../services/project/backoff'
import { canonicalJson } from '../../services/project/canonicalJson'
import { compositionStats, describeCompositionChange } from '../../services/project/compositionStats'
import type { CloudCopy, CopyChoice } from '../../services/project/saveRight'
import { compareSyncState } from '../../services/project/syncVerdict'
import { useEditorSession } from '../../services/project/useEditorSession'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { Notify } from '../../workspace/editorToast'
import type { ProjectSaving } from './useProjectSaving'

export type ProjectSync = ReturnType<typeof useProjectSync>

/** Keeps the copies of the open project on this device and in the cloud from replacing each other unasked. */
export function useProjectSync(saving: ProjectSaving, notify: Notify) {
  const session = useEditorSession()

  /** The open project, if the cloud knows it. */
  function here() {
    const orgId = saving.workspace.value
    const fileId = session.projectFileId.value
    return session.open.value && orgId && fileId ? { orgId, fileId, name: session.projectName.value } : null
  }

  const choice = computed<CopyChoice | null>(() => {
    const right = session.saveRight.value
    return session.open.value && 'choice' in right ? right.choice : null
  })
  /** What was chosen is being done. */
  const isSettling = ref(false)
  /** Whether a person will have to choose isn't known yet, and an edit made now could end up in neither copy. */
  const isExamining = computed(() => {
    const right = session.saveRight.value
    return right.is === 'held' && right.choice === null
  })

  const heldOf = ({ held }: CopyChoice) => held ?? saving.currentSavePayload().composition

  const summary = computed(() => {
    if (!choice.value) return null
    const { savedAtMs, cloud } = choice.value
    const mine = compositionStats(heldOf(choice.value))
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
    const isStillCalledSo = copy.renamedFrom === session.projectName.value // else a later name holds
    if (isStillCalledSo) saving.rename(copy.projectName)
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
    const { savedAtMs, isRevision, payload } = copy
    session.askWhichCopy({ verdict, savedAtMs, isRevision, held: payload.composition, cloud })
  }

  /** Another device may have saved: an editor without edits of its own takes that up. */
  async function refreshFromCloud(): Promise<void> {
    const project = here()
    const isBusy = session.opening.value || session.saveRight.value.is !== 'saving'
    if (!project || isBusy || session.hasUnsyncedWork()) return
    const before = session.serverHash.value
    const { orgId, fileId, name } = project
    const error = await session.openProject(orgId, fileId, name, { refresh: true })
    if (error) return notify(error, 'error')
    if (here()?.fileId !== fileId || session.serverHash.value === before) return
    notify('Updated with changes saved on another device', 'info')
    await checkVault() // an edit may have come in at the last moment
  }

  /** Saving waits because the cloud's copy may have moved on. Goes on when nothing is at stake, else asks. */
  async function compareWithCloud(): Promise<'settled' | 'no answer'> {
    const project = here()
    if (!project) return 'settled'
    const { data } = await VideoEditorApi.openProject(project.orgId, project.fileId)
    if (here()?.fileId !== project.fileId || !isComparing()) return 'settled'
    if (!data) return 'no answer'
    const cloud = {
      composition: data.composition ?? null,
      hash: data.contentHash ?? null,
      updatedAt: data.updatedAt ?? null,
    }
    const mine = saving.currentSavePayload().composition
    const isSame = canonicalJson(cloud.composition) === canonicalJson(mine)
    if (isSame || cloud.hash === session.serverHash.value) await carryOnFrom(cloud)
    else if (!session.hasUnsyncedWork() || session.isConfirmed(mine)) return takeCloudCopy()
    else session.askWhichCopy({ verdict: 'diverged', savedAtMs: Date.now(), held: null, cloud })
    return 'settled'
  }

  const isComparing = () => {
    const right = session.saveRight.value
    return right.is === 'stale' && right.choice === null
  }
  watch(isComparing, (isDue, _, onCleanup) => {
    if (!isDue) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    let failures = 0
    const compare = async () => {
      if ((await compareWithCloud()) === 'settled' || isOver) return
      if (failures === 0)
        notify(
          'The cloud’s copy has to be compared first, and the server doesn’t answer. Retrying…',
          'warning',
        )
      timer = setTimeout(() => void compare(), backoffDelay(failures++))
    }
    void compare()
    onCleanup(() => {
      isOver = true
      clearTimeout(timer)
    })
  })

  // ---- Settling it ----

  /** The editor's copy replaces the cloud's, which is known. */
  async function carryOnFrom({ hash, updatedAt }: CloudCopy): Promise<void> {
    session.resumeFrom({ contentHash: hash, updatedAt })
    await saving.saveNow()
  }

  /** The editor's copy stays in the vault's history. */
  async function takeCloudCopy(): Promise<'settled' | 'no answer'> {
    const project = here()
    if (!project) return 'settled'
    const { orgId, fileId, name } = project
    await session.vaultNow()
    const error = await session.openProject(orgId, fileId, name, { refresh: 'discard' })
    if (error) return 'no answer'
    if (here()?.fileId === fileId) await session.keepCloudCopy()
    return 'settled'
  }

  /** The question stays until its answer is carried out. */
  async function settle(work: (chosen: CopyChoice) => Promise<void>): Promise<void> {
    if (!choice.value || isSettling.value) return
    isSettling.value = true
    await work(choice.value).finally(() => (isSettling.value = false))
  }

  const keepThisDevicesCopy = () =>
    settle(async ({ held, cloud }) => {
      await session.setCloudCopyAside(cloud.composition)
      if (held && saving.workspace.value) await session.reloadWith(saving.workspace.value, held)
      await carryOnFrom(cloud)
    })

  const keepCloudVersion = () =>
    settle(async ({ held }) => {
      if (held) {
        await session.keepCloudCopy()
        session.releaseHold()
      } else if ((await takeCloudCopy()) === 'no answer') {
        notify('The cloud’s copy can’t be reached. Check the connection and try again.', 'error')
      }
    })

  return {
    choice,
    summary,
    isSettling,
    isExamining,
    here,
    heldOf,
    checkVault,
    refreshFromCloud,
    keepThisDevicesCopy,
    keepCloudVersion,
  }
}
