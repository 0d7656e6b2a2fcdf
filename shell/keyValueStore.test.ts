/*
 * Checks when the store writes, what it writes, and what is left when reading or writing fails.
 * Mostly the tests look at the folder itself instead of asking the store, so they see what the
 * next start would find.
 */
import { readdir, readFile, stat, symlink, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { KeyValueStore } from './keyValueStore'
import { storeIn, temporaryFolder } from './testing/temporary'

const read = async (path: string) => JSON.parse(await readFile(path, 'utf8')) as unknown

test('a burst of changes reaches the disk by itself, and only the owner may read it', async () => {
  const path = join(await temporaryFolder(), 'store.json')
  const store = await KeyValueStore.open(path)
  store.set('gone', 'a')
  store.set('gone', '')
  // As a plain assignment on an object this key would be lost; it survives only where entries
  // become properties of their own.
  store.set('__proto__', 'kept')
  for (let i = 0; i < 10; i++) store.set('session', `token ${i}`)
  // An empty store is written as `{}`, two characters, so a longer file holds at least one entry.
  await vi.waitFor(async () => expect((await readFile(path, 'utf8')).length).toBeGreaterThan(2))
  expect(Object.entries((await read(path)) as object)).toEqual([
    ['__proto__', 'kept'],
    ['session', 'token 9'],
  ])
  expect((await stat(path)).mode & 0o777).toBe(0o600)
})

test('changes that never pause reach the disk all the same', async () => {
  const path = join(await temporaryFolder(), 'store.json')
  const store = await KeyValueStore.open(path)
  store.set('footage', 'kept')
  let percent = 0
  // A change comes every 10 ms, while the store waits 300 ms. If each change started that wait
  // anew, nothing would be written until the changes stopped.
  const upload = setInterval(() => store.set('progress', String(percent++)), 10)
  onTestFinished(() => clearInterval(upload))
  await vi.waitFor(async () => expect(await read(path)).toHaveProperty('footage', 'kept'))
})

test('an unchanged store leaves its file alone', async () => {
  const folder = await temporaryFolder()
  await (await storeIn(folder)).flush()
  expect(await readdir(folder)).toEqual([])
})

// The first text is JSON cut short; the second is valid JSON, but a list and no record.
test.each(['{"session": "to', '["a list"]'])(
  'an unreadable file (%s) is kept beside the new one',
  async broken => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const folder = await temporaryFolder()
    await writeFile(join(folder, 'store.json'), broken)
    const store = await storeIn(folder)
    expect(store.entries()).toEqual([])
    store.set('a', 'b')
    await store.flush()
    const kept = (await readdir(folder)).find(name => name.startsWith('store.json.unreadable-')) ?? ''
    expect(await readFile(join(folder, kept), 'utf8')).toBe(broken)
    expect(await read(join(folder, 'store.json'))).toEqual({ a: 'b' })
  },
)

test.runIf(process.platform === 'linux')(
  'a full disk leaves the old file, and the next write catches up',
  async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const folder = await temporaryFolder()
    const store = await storeIn(folder)
    store.set('a', '1')
    await store.flush()
    const unfinished = join(folder, 'store.json.tmp')
    // Writing to `/dev/full` fails as on a full disk. The link has to bear the name under which
    // the new content is first written, or the failure never happens.
    await symlink('/dev/full', unfinished)
    store.set('a', '2')
    await store.flush()
    expect(await read(join(folder, 'store.json'))).toEqual({ a: '1' })
    await rm(unfinished, { force: true })
    // Nothing was set since the failure, so this writes only because the failed flush left the
    // store marked as changed.
    await store.flush()
    expect(await read(join(folder, 'store.json'))).toEqual({ a: '2' })
  },
)
