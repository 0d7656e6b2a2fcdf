/*
 * Decides which device files go to the cloud, and asks first where somebody should know. Each path
 * weighs its files: sizes are measured, the storage usage is refreshed, and the verdict leads to
 * an upload request or a dialog. A whole project goes through `openCloudProjectDialog` and
 * `confirmCloudProject`, a single file through `uploadOneToCloud`. Once the project is marked for
 * syncing, a delayed watcher sends the files that join it. `dialog` is replaced as a whole on
 * every change, and code that waited compares it to see whether it is still current.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { ShelfItem } from '../../model/types'
import {
  collectLocalUploads,
  probeRemoteSize,
  type CloudUploadCandidate,
} from '../../media-tools/cloudProject/localUploads'
import {
  cloudStorageVerdict,
  formatCloudSize,
  totalBytes,
  type CloudStorageVerdict,
} from '../../media-tools/cloudProject/storageVerdict'
import { currentEditorShell } from '../../services/editorShell'
import { FilesApi } from '../../services/filesApi'
import { pendingJournalEntries } from '../../services/project/journal/uploadJournal'
import { useWorkspaceStorage } from '../../services/workspaceStorage'
import type { EditorContext } from '../editorContext'
import { inOrder } from '../inOrder'
import { CLOUD_INTRO_SEEN, CLOUD_NOTICE_HIDDEN, hasFlag, setFlag } from './notices'
import { useUploadBatch } from './useUploadBatch'

/** Few, since media that plays shares the browser's connections. */
const MEASURED_AT_ONCE = 3
/** The stage of a project that was just opened comes first. */
const AFTER_OPENING_MS = 1500
/** Files that are added together are weighed together. */
const AFTER_ADDING_MS = 500

/**
 * `verdict` stays null while `isMeasuring` is true. `isSingle` marks a dialog about one file,
 * whose confirmation must not turn the whole project into a cloud project.
 */
interface CloudDialog {
  isOpen: boolean
  variant: 'intro' | 'notice'
  items: CloudUploadCandidate[]
  verdict: CloudStorageVerdict | null
  isMeasuring: boolean
  isSingle: boolean
}

export type EditorCloudProject = ReturnType<typeof useCloudProject>

/** Brings a project whose footage lies on this device to the cloud, and keeps it there as it grows. */
export function useCloudProject(editor: EditorContext) {
  const { comp, shelf, props, showToast } = editor
  const { usage, refresh } = useWorkspaceStorage()
  const localUploads = computed(() => collectLocalUploads(shelf.items.value, comp.composition.clips))
  // One string instead of a list, so the watcher below fires when the set or order of ids changes,
  // and not when a file merely gets its size.
  const localIds = computed(() => localUploads.value.map(({ orgFileId }) => orgFileId).join('\n'))
  const { requestCloudUpload } = useUploadBatch(editor, () => localUploads.value.length)

  const dialog = shallowRef<CloudDialog | null>(null)
  const isEmptying = ref(false)
  const orgId = () => props.orgId || currentEditorShell()?.connection.orgId

  // Only running transfers count, so a failed file is offered again when the dialog is opened by
  // hand.
  const isUnderWay = (id: string) =>
    props.transfers?.some(transfer => transfer.id === id && transfer.status === 'uploading') ?? false
  const verdictOf = (items: readonly CloudUploadCandidate[]) =>
    cloudStorageVerdict(items, usage.value?.remainingBytes ?? null, usage.value?.trashBytes ?? 0)

  // ---- Sizes ----

  /** Gives the candidates their sizes, and the shelf too, so that each file is measured once. */
  async function measure(candidates: readonly CloudUploadCandidate[]): Promise<CloudUploadCandidate[]> {
    // Missing files are left out, as are those whose size is known, which keeps repeated calls
    // cheap.
    const unknown = candidates.filter(({ missing, sizeBytes }) => !missing && sizeBytes === undefined)
    const sizes = new Map<string, number>()
    const probe = async ({ orgFileId, url }: CloudUploadCandidate) => ({
      orgFileId,
      sizeBytes: await probeRemoteSize(url),
    })
    for await (const { orgFileId, sizeBytes } of inOrder(unknown, probe, MEASURED_AT_ONCE)) {
      // A size that couldn't be learnt is not noted, so the file stays unknown and is probed again
      // next time.
      if (sizeBytes !== null) sizes.set(orgFileId, sizeBytes)
    }
    if (sizes.size > 0) shelf.noteSizes(sizes)
    return candidates.map(item => ({ ...item, sizeBytes: sizes.get(item.orgFileId) ?? item.sizeBytes }))
  }

  async function weigh(candidates: readonly CloudUploadCandidate[]) {
    // The verdict is worked out only after both have finished, since it needs the sizes as well as
    // the fresh usage.
    const [items] = await Promise.all([measure(candidates), refresh()])
    return { items, verdict: verdictOf(items) }
  }

  // ---- The whole project ----

  async function openCloudProjectDialog(): Promise<void> {
    const isIntroSeen = hasFlag(CLOUD_INTRO_SEEN, orgId())
    // A hidden notice counts only once the introduction was seen, so the first explanation can't
    // be skipped.
    const isHidden = isIntroSeen && hasFlag(CLOUD_NOTICE_HIDDEN, orgId())
    const opened: CloudDialog = {
      isOpen: !isHidden,
      variant: isIntroSeen ? 'notice' : 'intro',
      items: localUploads.value.filter(({ orgFileId }) => !isUnderWay(orgFileId)),
      verdict: null,
      isMeasuring: true,
      isSingle: false,
    }
    dialog.value = opened
    const weighed = await weigh(opened.items)
    if (dialog.value !== opened) return // closed, or opened anew
    // Hiding the notice gives consent only while everything fits; otherwise the dialog opens after
    // all, with the verdict in it.
    const isQuiet = isHidden && weighed.verdict.fits
    dialog.value = { ...opened, ...weighed, isMeasuring: false, isOpen: !isQuiet }
    // Has to follow the assignment above, because `confirmCloudProject` takes its files from
    // `dialog.value`.
    if (isQuiet) confirmCloudProject(false)
  }

  function confirmCloudProject(dontShowAgain: boolean): void {
    const confirmed = dialog.value
    if (!confirmed) return
    if (confirmed.variant === 'intro') setFlag(CLOUD_INTRO_SEEN, orgId())
    if (dontShowAgain) setFlag(CLOUD_NOTICE_HIDDEN, orgId())
    closeDialog()
    // Set even if there is nothing to upload, so files added later are still sent.
    if (!confirmed.isSingle) comp.setCloudSync(true)
    const present = confirmed.items.filter(({ missing }) => !missing)
    if (present.length > 0) return requestCloudUpload(present)
    showToast(confirmed.isSingle ? 'Nothing to upload' : 'This is now a cloud project')
  }

  function closeDialog(): void {
    if (dialog.value) dialog.value = { ...dialog.value, isOpen: false }
  }

  async function emptyRecycleBinForUpload(): Promise<void> {
    const org = orgId()
    if (!org || isEmptying.value) return
    isEmptying.value = true
    try {
      const { error } = await FilesApi.emptyRecycleBin(org)
      if (error) return showToast('Couldn’t empty the recycle bin', 'error')
      await refresh()
      // Only the verdict is worked out anew, from the refreshed usage; the sizes in the dialog's
      // items still hold.
      if (dialog.value) dialog.value = { ...dialog.value, verdict: verdictOf(dialog.value.items) }
      showToast('Recycle bin emptied')
    } finally {
      isEmptying.value = false
    }
  }

  // ---- Single files ----

  async function uploadOneToCloud({ orgFileId }: ShelfItem): Promise<void> {
    const candidate = localUploads.value.find(known => known.orgFileId === orgFileId)
    if (!candidate || candidate.missing) return
    const { items, verdict } = await weigh([candidate])
    // A file that fits is sent without asking. The dialog is only for one that doesn't.
    if (verdict.fits) return requestCloudUpload(items)
    dialog.value = { isOpen: true, variant: 'notice', items, verdict, isMeasuring: false, isSingle: true }
  }

  // ---- Files that join a cloud project ----

  async function syncLocalFilesToCloud(ids: ReadonlySet<string>): Promise<void> {
    if (!comp.composition.cloudSync || !currentEditorShell()?.capabilities.pickLocalMedia) return
    // Transfers of any status are skipped here, unlike in the dialog, so a failed upload isn't
    // repeated each time a file is added.
    const known = new Set(props.transfers?.map(({ id }) => id)) // one that failed waits for a person
    for (const { grantId } of pendingJournalEntries()) known.add(`local:${grantId}`) // on their way already
    const joined = localUploads.value.filter(
      ({ orgFileId, missing }) => ids.has(orgFileId) && !missing && !known.has(orgFileId),
    )
    if (joined.length === 0) return
    const { items, verdict } = await weigh(joined)
    if (verdict.fits) return requestCloudUpload(items)
    const { taken, left, roomBytes } = smallestFirst(items, verdict.remainingBytes ?? 0)
    if (taken.length > 0) requestCloudUpload(taken)
    // At least 1 byte, so the message never tells of a zero or negative shortage, which could come
    // out when what is left is of unknown size.
    const short = formatCloudSize(Math.max(1, totalBytes(left) - roomBytes))
    const who = left.length === 1 ? `${left[0]?.label} stays` : `${left.length} files stay`
    showToast(
      `${who} on this device — your cloud storage is ${short} short. Free some space in Storage, in the account menu.`,
      'warning',
    )
  }

  // The ids of the last look. Only ids that are not in it count as joined.
  let seen = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  async function lookForJoined(): Promise<void> {
    // An empty string would split into one empty id, hence the check.
    const ids = localIds.value ? localIds.value.split('\n') : []
    const joined = new Set(ids.filter(id => !seen.has(id)))
    // Updated before the waits, so a file that stayed behind for lack of room isn't tried again at
    // the next look.
    seen = new Set(ids)
    await measure(localUploads.value) // for the header too, which tells how much lies here only
    await syncLocalFilesToCloud(joined)
  }
  let notBefore = 0
  // Each change restarts the timer, so files added in quick succession end up in one look. If ids
  // change 200 ms after opening, the wait is the remaining 1300 ms; long after opening it is 500.
  watch([localIds, () => props.modelValue], ([, isOpen], [, wasOpen]) => {
    clearTimeout(timer)
    // Opening or closing forgets the earlier ids and any dialog, so all device files of the newly
    // opened project count as joined.
    if (isOpen !== wasOpen) {
      seen = new Set()
      dialog.value = null
      notBefore = Date.now() + AFTER_OPENING_MS
    }
    if (isOpen) timer = setTimeout(lookForJoined, Math.max(AFTER_ADDING_MS, notBefore - Date.now()))
  })
  onScopeDispose(() => clearTimeout(timer))

  return {
    dialog,
    isEmptying,
    usage,
    localUploads,
    openCloudProjectDialog,
    confirmCloudProject,
    closeDialog,
    emptyRecycleBinForUpload,
    uploadOneToCloud,
  }
}

/** As many files as fit, the smallest first. A file of unknown size is never taken. */
function smallestFirst(items: readonly CloudUploadCandidate[], roomBytes: number) {
  const taken: CloudUploadCandidate[] = []
  const left: CloudUploadCandidate[] = []
  // Sorted as a copy, since the list belongs to the caller. Unknown sizes sort as 0 and come
  // first, but the check below puts them with those left.
  for (const item of [...items].sort((a, b) => (a.sizeBytes ?? 0) - (b.sizeBytes ?? 0))) {
    const fits = item.sizeBytes !== undefined && item.sizeBytes <= roomBytes
    ;(fits ? taken : left).push(item)
    // The room shrinks with each file taken: with 1024 free, files of 300 and 500 leave 224, and
    // one of 2048 stays. That remainder is returned for the message about the shortage.
    if (fits) roomBytes -= item.sizeBytes ?? 0
  }
  return { taken, left, roomBytes }
}
