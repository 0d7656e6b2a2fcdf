// @vitest-environment node
import { expect, test, vi } from 'vitest'
import { compareVersions } from './appVersion'
import { openEditorPage } from './testing/editorPage'

// Missing pieces count as 0, and pieces compare as numbers, so 10 is above 9. `v1` can't be read
// as a number, which makes the last pair count as equal.
test.each([
  ['1.2', '1.2.0', 0],
  ['1.10.0', '1.9.9', 1],
  ['1.2.0-beta', '1.2.0', -1],
  ['1.2.0', '1.2.0-beta', 1],
  ['1.2.0-beta', '1.2.0-rc', -1],
  ['v1.2', '9', 0],
])('%s against %s', (a, b, expected) => {
  expect(Math.sign(compareVersions(a, b))).toBe(expected)
})

const answerWith = (headers: Record<string, string>) => new Response('', { headers })

/**
 * `checkForUpdates` has to return a promise, because `noteNetworkOutcome` attaches a `catch` to
 * its result.
 */
async function pageOf(version: string) {
  const checkForUpdates = vi.fn(async () => undefined)
  const app = { slug: 'tovu-mallo-desktop', version }
  const { version: versions } = await openEditorPage({ app, checkForUpdates, connection: { apiBase: '' } })
  return { ...versions, ...versions.useAppVersion(), checkForUpdates }
}

test('a newer version is offered until it is skipped', async () => {
  const { noteVersionHeaders, status, nudgeVisible, skipThisVersion } = await pageOf('2.0.0')
  noteVersionHeaders(answerWith({ 'x-tovu-app-latest': '2.1.0' }))
  expect([status.value, nudgeVisible.value]).toEqual(['outdated', true])
  skipThisVersion()
  expect(nudgeVisible.value).toBe(false)
  // Skipping holds for one exact version, so 2.1.1 is offered although 2.1.0 was skipped.
  noteVersionHeaders(answerWith({ 'x-tovu-app-latest': '2.1.1' }))
  expect(nudgeVisible.value).toBe(true)
})

test('a refused version is blocked until the server’s floor allows it again', async () => {
  const { markUpdateRequired, noteVersionHeaders, status, downloadUrl } = await pageOf('2.0.0')
  markUpdateRequired({ downloadUrl: 'https://example.org/new' })
  // An answer without a floor leaves the block in place. A floor equal to the own version lifts
  // it, and a higher one blocks again by comparison alone.
  noteVersionHeaders(answerWith({}))
  expect([status.value, downloadUrl.value]).toEqual(['blocked', 'https://example.org/new'])
  noteVersionHeaders(answerWith({ 'x-tovu-app-min': '2.0.0' }))
  expect(status.value).toBe('ok')
  noteVersionHeaders(answerWith({ 'x-tovu-app-min': '2.1.0' }))
  expect(status.value).toBe('blocked')
})

test('three failures in a row ask for an update, once in ten minutes', async () => {
  const { noteNetworkOutcome, checkForUpdates } = await pageOf('2.0.0')
  const outcomes = (...list: boolean[]) => list.forEach(noteNetworkOutcome)
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    // The success in the middle resets the count, so neither pair of failures reaches three.
    outcomes(false, false, true, false, false)
    expect(checkForUpdates).not.toHaveBeenCalled()
    // The first failure here is the third in a row and triggers the check, which resets the count.
    // The other three reach the limit again, but too soon after it.
    outcomes(false, false, false, false)
    expect(checkForUpdates).toHaveBeenCalledOnce()
    // Exactly ten minutes is enough, as only a shorter wait holds a check back. The count still
    // stands at three, so one more failure triggers it.
    vi.setSystemTime(Date.now() + 600_000)
    outcomes(false)
    expect(checkForUpdates).toHaveBeenCalledTimes(2)
  } finally {
    vi.useRealTimers()
  }
})
