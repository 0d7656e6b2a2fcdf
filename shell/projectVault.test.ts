/*
 * Exercises ProjectVault on real folders, checking its answers and the files behind them, and
 * vaultAnswers with plain objects as windows. Damage is brought about by hand, by rewriting or
 * deleting files between calls, and shows up as an answer because the vault does not throw. A
 * write moves the copy before it into the revisions, where the tests tell copies apart by time and
 * size.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AppWindow } from '../platform/types'
import { ProjectVault, vaultAnswers } from './projectVault'
import { temporaryFolder } from './testing/temporary'

const sync = { localHash: 'a', confirmedLocalHash: null, serverHash: null, serverUpdatedAt: null }

test('the newest copy is read and the twenty before it are kept', async () => {
  const folder = await temporaryFolder()
  const vault = new ProjectVault(folder)
  let now = 1_700_000_000_000
  // Each write reads the clock once, so copy i is saved at 1_700_000_000_000 + i and the revision
  // names can be foretold.
  vi.spyOn(Date, 'now').mockImplementation(() => now++)
  const writes = Array.from({ length: 23 }, (_, i) =>
    vault.write({ key: 'f1', json: `"copy ${i}"`, projectName: 'Trip', ...(i === 22 && { sync }) }),
  )
  expect(await Promise.all(writes)).not.toContain(false)
  vi.restoreAllMocks()

  expect(await vault.read('f1')).toEqual({
    json: '"copy 22"',
    meta: { projectName: 'Trip', savedAtMs: 1_700_000_000_022, sync },
  })
  // A write does not wait for the pruning, so there may still be more than 20 here. Of the 22
  // earlier copies, 0 and 1 go and 2 to 21 stay.
  await vi.waitFor(async () => expect(await vault.revisions('f1')).toHaveLength(20))
  const [newest] = await vault.revisions('f1')
  expect(newest).toEqual({ savedAtMs: 1_700_000_000_021, bytes: 9 })
  expect(await readFile(join(folder, 'project-vault/f1/revisions/1700000000002.json'), 'utf8')).toBe(
    '"copy 2"',
  )
})

test.runIf(process.platform === 'linux')(
  'a full disk answers false, says why, and leaves the copy before',
  async () => {
    const folder = await temporaryFolder()
    const vault = new ProjectVault(folder)
    await vault.write({ key: 'f1', json: '"old"', projectName: '' })
    // Writing to /dev/full fails with ENOSPC, and a new copy goes to this name before it replaces
    // the current one. The failed write removes the link, which is why the same write succeeds
    // next.
    await symlink('/dev/full', join(folder, 'project-vault/f1/current.json.tmp'))
    expect(await vault.write({ key: 'f1', json: '"new"', projectName: '' })).toBe(false)
    expect(await vault.read('f1')).toMatchObject({ json: '"old"' })
    expect(vault.trouble).toBe('this device is out of space')
    expect(await vault.write({ key: 'f1', json: '"new"', projectName: '' })).toBe(true)
    expect(vault.trouble).toBeNull()

    await rm(join(folder, 'project-vault'), { recursive: true })
    // A plain file where the folder belongs makes mkdir fail with ENOTDIR. That is neither a full
    // disk nor a denied permission, so the system's own message is passed on.
    await writeFile(join(folder, 'project-vault'), 'in the way')
    expect(await vault.write({ key: 'f1', json: '"new"', projectName: '' })).toBe(false)
    expect(vault.trouble).toMatch(/^the system reports “.*ENOTDIR/)
  },
)

test('a copy whose meta a crash left behind still becomes a revision of its own', async () => {
  const folder = await temporaryFolder()
  const vault = new ProjectVault(folder)
  const meta = join(folder, 'project-vault/f1/meta.json')
  await vault.write({ key: 'f1', json: '"one"', projectName: '' })
  const metaOfOne = await readFile(meta)
  await vault.write({ key: 'f1', json: '"second"', projectName: '' })
  // The state after a crash between the two moves: current.json is new, meta.json still old. Its
  // time already names the revision of "one", so "second" must get a later one, or it would
  // overwrite that revision.
  await writeFile(meta, metaOfOne)
  await vault.write({ key: 'f1', json: '"third"', projectName: '' })
  expect((await vault.revisions('f1')).map(revision => revision.bytes)).toEqual([8, 5])
})

test('a copy that is set aside is kept without replacing the current one', async () => {
  const vault = new ProjectVault(await temporaryFolder())
  expect(await vault.setAside('f1', '"of the cloud"')).toBe(true)
  await vault.write({ key: 'f1', json: '"mine"', projectName: '' })
  expect(await vault.read('f1')).toMatchObject({ json: '"mine"' })
  // The write found no current copy to keep, so the 14 bytes set aside are the sole revision.
  expect(await vault.revisions('f1')).toMatchObject([{ bytes: 14 }])
})

test('unreadable copies and keys that lead out of the vault answer nothing', async () => {
  const folder = await temporaryFolder()
  const vault = new ProjectVault(folder)
  // Dots pass through folderName unchanged, so these keys resolve to the vault itself and to the
  // folder above it, which forget must not delete.
  for (const key of ['.', '..']) {
    expect(await vault.write({ key, json: '{}', projectName: '' })).toBe(false)
    expect(await vault.read(key)).toBeNull()
    await vault.forget(key)
  }
  // The slash becomes an underscore, so this key stays inside the vault as '.._x'.
  expect(await vault.write({ key: '../x', json: '{}', projectName: '' })).toBe(true)
  expect(await readdir(join(folder, 'project-vault'))).toEqual(['.._x'])
  await writeFile(join(folder, 'project-vault/.._x/current.json'), '{"compo')
  expect(await vault.read('../x')).toBeNull()
  await vault.forget('../x')
  expect(await readdir(join(folder, 'project-vault'))).toEqual([])
})

test('after a clean quit nothing counts as left open', async () => {
  const folder = await temporaryFolder()
  const vault = new ProjectVault(folder)
  await mkdir(join(folder, 'project-vault/closed'), { recursive: true })
  await vault.write({ key: 'draft-1', json: '{}', projectName: 'New' })
  for (const key of ['f1', 'draft-1']) await vault.mark(key, true)
  // f1 was marked but never written: with no meta to read, its key serves as the name and its time
  // is 0.
  expect(await vault.unclean()).toContainEqual({ projectKey: 'f1', projectName: 'f1', savedAtMs: 0 })
  await vault.clearMarkers()
  expect(await vault.unclean()).toEqual([])
  await rm(folder, { recursive: true })
  expect(await vault.unclean()).toEqual([])
})

test('a project that another window edits was not left open', async () => {
  const answers = vaultAnswers(new ProjectVault(await temporaryFolder()), async () => {})
  const editing = { closed: false }
  const home = { closed: false } as AppWindow
  // The window is remembered under 'f_1', the folder name that unclean answers with, so that the
  // two can be matched.
  await answers['tovu:vault-marker'](editing as AppWindow, { key: 'f/1', open: true })
  expect(await answers['tovu:vault-unclean'](home)).toEqual([])
  editing.closed = true // it crashed
  expect(await answers['tovu:vault-unclean'](home)).toHaveLength(1)
})

test('lines stand behind a copy until the next one is written', async () => {
  const vault = new ProjectVault(await temporaryFolder())
  // Adding a line does not create the project's folder; the first copy does.
  expect(await vault.add('f1', 'no copy yet')).toBe(false)
  await vault.write({ key: 'f1', json: '"one"', projectName: '' })
  await Promise.all([vault.add('f1', 'a'), vault.add('f1', 'b')])
  expect(await vault.read('f1')).toMatchObject({ json: '"one"', added: 'a\nb\n' })
  await vault.write({ key: 'f1', json: '"two"', projectName: '' })
  expect((await vault.read('f1'))?.added).toBeUndefined()
})

test('a damaged copy gives way to the newest good one, and damaged facts are done without', async () => {
  const folder = await temporaryFolder()
  const vault = new ProjectVault(folder)
  for (const json of ['"one"', '"two"', '"three"', '"four"'])
    await vault.write({ key: 'f1', json, projectName: 'Trip', sync })
  const project = join(folder, 'project-vault/f1')
  await writeFile(join(project, 'meta.json'), '{"projectNa')
  // meta.json no longer parses, so the name and the sync mark are gone and the time comes from
  // current.json itself.
  expect(await vault.read('f1')).toEqual({
    json: '"four"',
    meta: { projectName: '', savedAtMs: expect.any(Number) },
  })

  const [newest] = await vault.revisions('f1')
  // An empty file is not valid JSON, so "three" is passed over and "two" is read.
  await writeFile(join(project, `revisions/${newest?.savedAtMs}.json`), '')
  await rm(join(project, 'current.json'))
  // With meta.json damaged, the marker is the one place left that can tell the name.
  await vault.mark('f1', true, 'Trip')
  expect(await vault.read('f1')).toMatchObject({
    json: '"two"',
    isRevision: true,
    meta: { projectName: 'Trip' },
  })
  expect(await vault.kept()).toMatchObject([{ projectKey: 'f1', projectName: 'Trip' }])
})
