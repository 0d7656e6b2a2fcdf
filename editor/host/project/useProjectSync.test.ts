import { afterEach, expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import { newDevice, openPage, snapshot, titleOf } from '../../services/project/testing/device'
import type { ProjectSaving } from './useProjectSaving'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('what the editor changes by itself never replaces the copy that a person is asked about', async () => {
  const saves: { composition: Parameters<typeof titleOf>[0]; baseHash: string }[] = []
  vi.stubGlobal('fetch', (_url: string, { method, body }: RequestInit) => {
    if (method === 'PUT') saves.push(JSON.parse(String(body)))
    const project = { fileId: 'file', contentHash: 'old', updatedAt: '2020-01-01T00:00:00Z' }
    return Promise.resolve(Response.json({ ...project, composition: snapshot('cloud').composition }))
  })
  const device = newDevice()
  const meta = { projectName: 'Trip', savedAtMs: Date.now() }
  device.vault.set('file', { json: JSON.stringify(snapshot('mine')), meta })
  const { session } = await openPage(device, { apiBase: 'http://cloud.test' })
  const { useProjectSync } = await import('./useProjectSync')
  expect(await session.openProject('org', 'file', 'Trip')).toBeNull()

  let shown = snapshot('cloud, with a clip marked missing')
  const save = () => session.queueSave('org', () => shown)
  const saving = {
    workspace: shallowRef('org'),
    currentSavePayload: () => shown,
    saveNow: () => (save(), session.flushSave('org')),
  } as Partial<ProjectSaving> as ProjectSaving
  const sync = useProjectSync(saving, () => {})
  vi.useFakeTimers()
  const checked = sync.checkVault()
  save()
  await checked
  expect(sync.choice.value?.verdict).toBe('local-ahead')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(titleOf(JSON.parse(device.vault.get('file')?.json ?? '{}').composition)).toBe('mine')
  expect(saves).toEqual([])

  shown = snapshot('mine')
  await sync.keepThisDevicesCopy()
  expect(saves.map(({ composition, baseHash }) => [titleOf(composition), baseHash])).toEqual([
    ['mine', 'old'],
  ])
})
