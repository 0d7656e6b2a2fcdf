/*
 * Drives the cloud dialog and the automatic uploads with fake timers, a faked network and a faked
 * storage account. `open` builds a project from a table of file sizes, `add` puts files on the
 * shelf and lets the delays run out, and `sent` reads back which ids were asked to be uploaded.
 * The tests share one `storage` object, which the later ones set to their own amounts before they
 * open a project.
 */
import { expect, test, vi } from 'vitest'
import type { MediaTransfer } from '../../services/project/sessionState'
import { useWorkspaceStorage } from '../../services/workspaceStorage'
import { editorWith, fakeTimers, installShell, settle } from '../testing/openEditor'
import { useCloudProject } from './useCloudProject'

const MIB = 1024 ** 2
const storage = { remainingBytes: 1024 * MIB, trashBytes: 0 }
/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this object by then.
 */
const filesApi = vi.hoisted(() => ({ getUsage: vi.fn(), emptyRecycleBin: vi.fn() }))
vi.mock('../../services/filesApi', () => ({ FilesApi: filesApi }))

/** A project with device files of these sizes; of one without a size the host does not tell it. */
async function open(sizes: Record<string, number | null>, flags: Record<string, string> = {}) {
  // Flags live in a map of their own for each project, so a test can start with notices already
  // seen and check afterwards which were written.
  const kept = new Map(Object.entries(flags))
  installShell({
    capabilities: { pickLocalMedia: true },
    connection: { apiBase: '', orgId: 'org' },
    storage: { get: key => kept.get(key) ?? null, set: (key, value) => void kept.set(key, value) },
  })
  // The amounts are read on each call, so changing `storage` in the middle of a test shows at the
  // next refresh.
  filesApi.getUsage.mockImplementation(() => Promise.resolve({ data: { usedBytes: 0, ...storage } }))
  // Answers as a server does to a request for the first byte: the full size follows the slash, and
  // `*` tells that it isn't known.
  vi.stubGlobal('fetch', (url: string) => {
    const size = sizes[new URL(url).pathname.slice(1)]
    const headers = { 'content-range': `bytes 0-0/${size ?? '*'}` }
    return Promise.resolve(new Response('x', { status: 206, headers }))
  })
  fakeTimers()
  const opened = editorWith({ orgId: 'org', transfers: [] })
  const project = opened.run(() => useCloudProject(opened.editor))
  // Two seconds outlast both the 1500 ms after opening and the 500 ms after adding, so the look
  // for new files has started when this returns.
  const add = async (...names: string[]) => {
    for (const name of names) {
      opened.editor.shelf.add({ orgFileId: `local:${name}`, mimeType: 'video/mp4', label: name })
    }
    await settle()
    await vi.advanceTimersByTimeAsync(2000)
  }
  // One inner list for each upload request, which lets a test tell one batch of two files from two
  // batches.
  const sent = () =>
    opened.events.flatMap(([name, files]) =>
      name === 'cloud-upload' ? [(files as { id: string }[]).map(({ id }) => id)] : [],
    )
  return { ...opened, project, kept, add, sent }
}

const hidden = { 'tovu-mallo-cloud-intro-seen:org': '1', 'tovu-mallo-cloud-notice-hidden:org': '1' }

test('the first time it is explained; whoever wants no notice has it done at once', async () => {
  const { project, add, sent, comp, kept } = await open({ a: MIB, b: null })
  await add('a', 'b')
  expect(sent()).toEqual([]) // what lies here stays here until somebody says otherwise
  void project.openCloudProjectDialog()
  expect(project.dialog.value).toMatchObject({ isOpen: true, variant: 'intro', isMeasuring: true })
  await vi.advanceTimersByTimeAsync(10)
  // `b` has no known size, so the need is that of `a` alone and the verdict is marked as partial;
  // `b` is still sent along on confirming.
  expect(project.dialog.value?.verdict).toMatchObject({ neededBytes: MIB, fits: true, partial: true })
  project.confirmCloudProject(false)
  expect(sent()).toEqual([['local:a', 'local:b']])
  expect(comp.composition.cloudSync).toBe(true)
  expect(Object.fromEntries(kept)).toEqual({ 'tovu-mallo-cloud-intro-seen:org': '1' })

  const quiet = await open({ a: MIB }, hidden)
  await quiet.add('a')
  await quiet.project.openCloudProjectDialog()
  expect(quiet.project.dialog.value?.isOpen).toBe(false)
  expect(quiet.sent()).toEqual([['local:a']])
})

test('what does not fit is said also to those who hid the notice, and an emptied bin makes room', async () => {
  // The file needs 3 MiB where 2 are free, and the 2 in the bin would make that 4, hence
  // `binWouldFixIt`.
  Object.assign(storage, { remainingBytes: 2 * MIB, trashBytes: 2 * MIB })
  const { project, add, toasts } = await open({ a: 3 * MIB }, hidden)
  await add('a')
  await project.openCloudProjectDialog()
  const { dialog } = project
  expect(dialog.value).toMatchObject({ isOpen: true, variant: 'notice', verdict: { binWouldFixIt: true } })
  // A refused emptying must leave the verdict as it was; only the second attempt, after which 4
  // MiB are free, turns it.
  filesApi.emptyRecycleBin.mockResolvedValueOnce({ error: 'No' })
  await project.emptyRecycleBinForUpload()
  expect(dialog.value?.verdict?.fits).toBe(false)
  filesApi.emptyRecycleBin.mockResolvedValueOnce({ error: null })
  Object.assign(storage, { remainingBytes: 4 * MIB, trashBytes: 0 })
  await project.emptyRecycleBinForUpload()
  expect(dialog.value?.verdict?.fits).toBe(true)
  expect(toasts).toEqual(['Couldn’t empty the recycle bin', 'Recycle bin emptied'])
})

test('files that join a cloud project follow it, the smallest first where room is short', async () => {
  Object.assign(storage, { remainingBytes: 1024 * MIB, trashBytes: 0 })
  // Of 1024 MiB, `small` takes 300 and `middle` 500, which leaves 224. `large` needs 2048, so 1824
  // MiB are lacking, told as 1.8 GB.
  const sizes = { large: 2048 * MIB, middle: 500 * MIB, small: 300 * MIB, unknown: null, late: MIB, bad: MIB }
  const { comp, props, add, sent, toasts, project } = await open(sizes)
  comp.setCloudSync(true)
  await add('large', 'middle', 'small')
  expect(sent()).toEqual([['local:small', 'local:middle']])
  expect(toasts.at(-1)).toContain('large stays on this device — your cloud storage is 1.8 GB short.')

  const failed: MediaTransfer = { id: 'local:bad', name: 'bad', percent: 0, status: 'failed', error: 'No' }
  props.transfers = [failed]
  await add('late', 'bad')
  expect(sent().slice(1)).toEqual([['local:late']]) // neither what stayed nor what failed is tried again
  expect(useWorkspaceStorage().usage.value?.remainingBytes).toBe(1024 * MIB)

  // With the sync off, single files can still be sent. One that doesn't fit opens the dialog
  // instead, and neither way turns the project into a cloud project.
  comp.setCloudSync(false)
  await project.uploadOneToCloud({ orgFileId: 'local:large' })
  expect(project.dialog.value).toMatchObject({ isSingle: true, isOpen: true, verdict: { fits: false } })
  await project.uploadOneToCloud({ orgFileId: 'local:small' })
  expect(sent().at(-1)).toEqual(['local:small'])
  expect(comp.composition.cloudSync).toBe(false)
})

test('how a batch ended is told once all of it has', async () => {
  Object.assign(storage, { remainingBytes: 1024 * MIB, trashBytes: 0 })
  const { comp, props, add, toasts, editor } = await open({ a: 1, b: 1 })
  comp.setCloudSync(true)
  await add('a', 'b')
  const transfer = (name: string, status: MediaTransfer['status']): MediaTransfer => ({
    id: `local:${name}`,
    name,
    percent: 0,
    status,
    error: null,
  })
  // Replaces the whole list of transfers, as a host reporting progress would, and returns the
  // latest toast.
  const tell = async (a: MediaTransfer['status'], b: MediaTransfer['status']) => {
    props.transfers = [transfer('a', a), transfer('b', b)]
    await settle()
    return toasts.at(-1)
  }
  // While one of the two is still uploading, the message from the start remains the last one.
  expect(await tell('done', 'uploading')).toBe('Uploading 2 files to the cloud…')
  expect(await tell('done', 'failed')).toContain('1 uploaded · 1 didn’t — it is still on this device.')

  const again = await open({ c: 1 })
  again.comp.setCloudSync(true)
  await again.add('c')
  // The shelf item gets its cloud id before the transfer is reported as done under the old id, and
  // the batch must still be recognised as complete.
  again.editor.shelf.swapId('local:c', 'file-c')
  again.props.transfers = [transfer('c', 'done')]
  await settle()
  expect(again.toasts.at(-1)).toBe('☁️ This is now a cloud project — open it anywhere')
  expect(editor.shelf.items.value).toHaveLength(2)
})
