/*
 * Tests `Updates` against a scripted client. `setUp` catches the listener that `Updates` hands to
 * the client, so a test can send events through `tell`, then compares what was pushed to windows
 * and what was logged. Failures, late downloads and a build without a client are covered too, as
 * is the wording of errors.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AppWindow } from '../platform/types'
import { temporaryFolder } from './testing/temporary'
import { friendlyUpdateError, Updates, type UpdateClient, type UpdateEvent } from './updates'

/**
 * The update answers ignore which window asks, so an empty object will do.
 */
const window = {} as AppWindow

async function setUp(client: Partial<UpdateClient> | null) {
  const logFile = join(await temporaryFolder(), 'logs/updater.log')
  const pushed: unknown[][] = []
  // Replaced as soon as the constructor of `Updates` calls `on`. With a null client it stays a
  // function that does nothing.
  let tell = (_event: UpdateEvent) => {}
  const feed = client && {
    on: (listener: typeof tell) => (tell = listener),
    check: async () => null,
    quitAndInstall: async () => {},
    ...client,
  }
  const updates = new Updates(feed, { pushToAll: (...push) => void pushed.push(push) }, logFile, '1.0.0')
  onTestFinished(() => updates.logged())
  // Waits for pending writes, then drops the empty piece after the last newline and the time
  // before each line. A log that was never written gives an empty list.
  const log = async () => {
    await updates.logged()
    const text = await readFile(logFile, 'utf8').catch(() => '')
    return text
      .split('\n')
      .slice(0, -1)
      .map(line => line.replace(/^\d{4}-\d\d-\d\dT[\d:.]+Z /, ''))
  }
  return { updates, pushed, log, tell: (event: UpdateEvent) => tell(event) }
}

test('a new version is followed from offer to ready, and then only announced again', async () => {
  const { updates, pushed, log, tell } = await setUp({})
  tell({ type: 'available', version: '2.5.0' })
  tell({ type: 'progress', percent: 41.6 })
  // More than a hundred percent is capped: the log below has 42 for 41.6 and 100 for 150.
  tell({ type: 'progress', percent: 150 })
  tell({ type: 'downloaded', version: '2.5.0' })
  await updates.answers['tovu:check-updates'](window)
  const ready = { phase: 'ready', version: '2.5.0', percent: 100, message: null }
  expect(await updates.answers['tovu:update-state'](window)).toEqual(ready)
  // 'downloaded' pushes the state and then the ready call; the check that follows pushes the state
  // alone.
  expect(pushed.slice(-3)).toEqual([
    ['tovu:update-state', ready],
    ['tovu:update-ready'],
    ['tovu:update-state', ready],
  ])
  expect(await log()).toEqual([
    'state=downloading v=2.5.0 pct=0',
    'state=downloading v=2.5.0 pct=42',
    'state=downloading v=2.5.0 pct=100',
    'state=ready v=2.5.0 pct=100',
    'check skipped — already staged, re-announcing',
  ])
})

test('a failed check reaches who asked, and every window as a sentence', async () => {
  const { updates, pushed } = await setUp({
    check: () => Promise.reject(new Error('getaddrinfo ENOTFOUND x')),
  })
  await expect(updates.answers['tovu:check-updates'](window)).rejects.toThrow('ENOTFOUND')
  // Resolves although the check fails, since nobody asked for it; the windows still hear of the
  // error.
  await updates.checkForNewWindow()
  const message = 'Could not reach the update server. Check your connection and try again.'
  expect(pushed).toEqual(
    [1, 2].map(() => ['tovu:update-state', expect.objectContaining({ phase: 'error', message })]),
  )
})

test('a download that ends after its check makes the update ready', async () => {
  const { updates, pushed } = await setUp({
    check: async () => ({ version: '3.0.0', download: Promise.resolve(['file']) }),
  })
  await updates.checkForNewWindow()
  // The check does not wait for the download, so the last push may come after it has settled.
  await vi.waitFor(() => expect(pushed.at(-1)).toEqual(['tovu:update-ready']))
})

test('a build without updates does nothing', async () => {
  const { updates, pushed, log } = await setUp(null)
  await updates.checkForNewWindow()
  await updates.answers['tovu:install-update'](window)
  expect([pushed, await log()]).toEqual([[], []])
})

// The first row fits both the write and the integrity pattern, and the earlier one in the list
// wins. The empty message falls through to the general sentence.
test.each([
  ['EACCES: sha512 mismatch', /^Tovu-Mallo could not write/],
  ['ENOSPC', /^Not enough disk space/],
  ['Bad signature', /integrity/],
  ['first line\nsecond', /^first line$/],
  ['', /^The update could not be completed\.$/],
])('"%s" is explained', (text, expected) => {
  expect(friendlyUpdateError(new Error(text))).toMatch(expected)
})
