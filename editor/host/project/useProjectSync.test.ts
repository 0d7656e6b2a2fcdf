/*
 * Runs the real session and sync against a stubbed cloud and an in-memory device to see which copy
 * survives a conflict. Each test opens the same trip, whose title tells the copies apart, then
 * checks the vault, the history and the saves that reached the cloud.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { VaultMeta } from '../../../bridge/durability'
import { compositionHash } from '../../services/project/compositionHash'
import { newDevice, openPage, snapshot, titleOf } from '../../services/project/testing/device'
import type { ProjectSaving } from './useProjectSaving'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

interface SentProject {
  composition: Parameters<typeof titleOf>[0]
  baseHash: string
  projectName?: string
}

/** A project whose title is "mine" on this device and "cloud" in the cloud, which has it as "Trip". */
async function openTrip(meta: Partial<VaultMeta> = {}) {
  // Holds accepted saves alone; a refused one is answered with 409 before it is recorded.
  const saves: SentProject[] = []
  /** Another device has saved, and this one may not replace that. */
  const cloud = { isRefusing: false }
  vi.stubGlobal('fetch', (_url: string, { method, body }: RequestInit) => {
    if (method === 'PUT' && cloud.isRefusing)
      return Promise.resolve(Response.json({ code: 'stale_write' }, { status: 409 }))
    if (method === 'PUT') saves.push(JSON.parse(String(body)))
    return Promise.resolve(
      Response.json({
        fileId: 'file',
        projectName: saves.at(-1)?.projectName ?? 'Trip',
        contentHash: cloud.isRefusing ? 'new' : 'old',
        updatedAt: '2020-01-01T00:00:00Z',
        composition: snapshot('cloud').composition,
      }),
    )
  })
  const device = newDevice()
  // The vault is filled before the page opens, so the project is found there as after an earlier
  // run.
  device.vault.set('file', {
    json: JSON.stringify(snapshot('mine')),
    meta: { projectName: 'Trip', savedAtMs: Date.now(), ...meta },
  })
  const { session } = await openPage(device, { apiBase: 'http://cloud.test' })
  const { useProjectSync } = await import('./useProjectSync')
  expect(await session.openProject('org', 'file', 'Trip')).toBeNull()

  // Differs from both copies, as when the editor itself has altered what it loaded.
  const editor = { shown: snapshot('cloud, with a clip marked missing') }
  const save = () => session.queueSave('org', () => editor.shown)
  const saving = {
    workspace: shallowRef('org'),
    currentSavePayload: () => editor.shown,
    // Queues first and then flushes, so the flush carries what the editor shows at that moment.
    saveNow: () => (save(), session.flushSave('org')),
    rename: name => (session.rename(name), save()),
  } as Partial<ProjectSaving> as ProjectSaving
  return { saves, device, cloud, session, editor, save, sync: useProjectSync(saving, () => {}) }
}

const titlesIn = (copies: string[]) => copies.map(json => titleOf(JSON.parse(json).composition))

test('what the editor changes by itself never replaces the copy that a person is asked about', async () => {
  const { saves, device, editor, save, sync } = await openTrip()
  vi.useFakeTimers()
  // Not awaited, so that the save below falls into the running check.
  const checked = sync.checkVault()
  save()
  expect(sync.isExamining.value).toBe(true)
  await checked
  expect([sync.isExamining.value, sync.choice.value?.verdict]).toEqual([false, 'local-ahead'])
  // Time enough passes for a delayed save to show itself: the vault must still hold "mine" and the
  // cloud must have received nothing.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(titlesIn([device.vault.get('file')?.json ?? ''])).toEqual(['mine'])
  expect(saves).toEqual([])

  editor.shown = snapshot('mine')
  await sync.keepThisDevicesCopy()
  // The chosen copy is sent once, based on the cloud's hash "old", and the replaced cloud copy
  // goes into the history.
  expect(saves.map(({ composition, baseHash }) => [titleOf(composition), baseHash])).toEqual([
    ['mine', 'old'],
  ])
  expect(titlesIn(device.history)).toContain('cloud')
})

test('a copy that gives way to the cloud’s stays in the history with its last edits', async () => {
  const { device, cloud, session, editor, save, sync } = await openTrip()
  // Set after opening, so the project loads normally and its first save is the one refused.
  cloud.isRefusing = true
  editor.shown = snapshot('mine')
  save()
  await session.flushSave('org')
  await vi.waitFor(() => expect(sync.choice.value?.verdict).toBe('diverged'))
  // This edit is made while the question is still open; it must reach the history although the
  // cloud's copy wins.
  editor.shown = snapshot('mine, edited')
  session.queueSave('org', () => editor.shown, { clips: editor.shown.composition.clips })
  await sync.keepCloudVersion()
  expect(titlesIn([device.vault.get('file')?.json ?? ''])).toEqual(['cloud'])
  expect(titlesIn(device.history)).toContain('mine, edited')
})

// The cloud calls the project "Trip". Renamed from "Trip", the device's "Journey" still applies
// and is sent once. Renamed from "Film 1", the cloud's name has changed since, so "Trip" stays and
// nothing is sent.
test.each([
  { renamedFrom: 'Trip', kept: 'Journey' },
  { renamedFrom: 'Film 1', kept: 'Trip' },
])(
  'a new name for “$renamedFrom” outlives a crash, unless another came later',
  async ({ renamedFrom, kept }) => {
    const hash = compositionHash(snapshot('mine').composition)
    // Both local hashes match the vault copy, so the content holds no unsent edit and the name
    // alone is at stake.
    const marks = { localHash: hash, confirmedLocalHash: hash, serverHash: 'older', serverUpdatedAt: null }
    const { saves, session, sync } = await openTrip({
      projectName: 'Journey',
      sync: { ...marks, renamedFrom },
    })
    await sync.checkVault()
    await session.flushSave('org')
    expect(session.projectName.value).toBe(kept)
    expect(saves.map(({ projectName }) => projectName)).toEqual(kept === 'Trip' ? [] : [kept])
  },
)
