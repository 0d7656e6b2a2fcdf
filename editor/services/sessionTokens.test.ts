// @vitest-environment node
import { describe, expect, test, vi } from 'vitest'
import { startApiServer, type SeenRequest } from './testing/apiServer'
import { openEditorPage, sharedStorage } from './testing/editorPage'

/** An API that accepts only the newest access token and replaces the refresh token at each refresh. */
async function startRotatingApi(refreshStatus = () => 200) {
  // Both tokens carry this number. At 1, `access-1` and `refresh-1` are accepted; one refresh
  // later only `access-2` and `refresh-2` are, and a second use of `refresh-1` gets 401.
  let round = 1
  const server = await startApiServer(async ({ path, headers, body }: SeenRequest) => {
    if (path !== '/auth/refresh') {
      return headers.authorization === `Bearer access-${round}` ? { body: { round } } : { status: 401 }
    }
    // The delay keeps a refresh open long enough for other requests, a sign-out or a second window
    // to fall into it.
    await new Promise(resolve => setTimeout(resolve, 30))
    const status = refreshStatus()
    if (status !== 200) return { status }
    if (JSON.parse(body).refreshToken !== `refresh-${round}`) return { status: 401 }
    round += 1
    return { body: { accessToken: `access-${round}`, refreshToken: `refresh-${round}` } }
  })
  // Counts what was asked, including refreshes that were refused or failed.
  const refreshes = () => server.requests.filter(({ path }) => path === '/auth/refresh').length
  return { ...server, refreshes }
}

async function signedInPage(apiBase: string, storage = sharedStorage()) {
  const page = await openEditorPage({ storage, connection: { apiBase, auth: {} } })
  page.tokens.configureTokenModule({ apiBase })
  // `stale` never equals an `access-` token, so the first request is bound to get 401, while
  // `refresh-1` is good for exactly one refresh.
  page.tokens.storeSession({ accessToken: 'stale', refreshToken: 'refresh-1', user: { email: 'a@b.c' } })
  page.account.installSessionConnection('org')
  return {
    ...page,
    storage,
    // Reads the storage itself, not the page's memory. Without a record, `'null'` parses to null
    // and the result is undefined.
    stored: () => JSON.parse(storage.get('tovu-mallo-session') ?? 'null')?.refreshToken,
  }
}

describe('a refused access token', () => {
  test('is renewed once for all requests, which are then repeated', async () => {
    const api = await startRotatingApi()
    const { ApiHandler, stored } = await signedInPage(api.apiBase)
    const answers = await Promise.all([ApiHandler.get('/a'), ApiHandler.post('/b', { sent: 1 })])
    // Round 2 in both answers shows that one refresh served both; a second one would have moved
    // the round to 3.
    expect(answers.map(({ data }) => data)).toEqual([{ round: 2 }, { round: 2 }])
    // The body arrives twice, once with the refused token and once with the new one, so it must
    // survive the first sending.
    expect(api.requests.filter(({ path }) => path === '/b').map(({ body }) => body)).toEqual([
      '{"sent":1}',
      '{"sent":1}',
    ])
    expect(api.refreshes()).toBe(1)
    expect(stored()).toBe('refresh-2')
  })

  test('a refresh that fails is not repeated at once, and keeps the session', async () => {
    const api = await startRotatingApi(() => 500)
    const { tokens, stored } = await signedInPage(api.apiBase)
    // The second call starts after the first has failed, and has to give null without asking the
    // server again. A 500 is no refusal of the token, so `refresh-1` stays stored.
    expect([await tokens.refreshSingleFlight(), await tokens.refreshSingleFlight()]).toEqual([null, null])
    expect(api.refreshes()).toBe(1)
    expect(stored()).toBe('refresh-1')
  })

  test('a sign-out during a refresh stays a sign-out', async () => {
    const api = await startRotatingApi()
    const { tokens, stored } = await signedInPage(api.apiBase)
    // Not awaited, so that the session is cleared while the answer is still on its way. The tokens
    // in that answer must not be stored afterwards.
    const refresh = tokens.refreshSingleFlight()
    tokens.clearSession()
    expect(await refresh).toBeNull()
    expect(await tokens.validAccessToken()).toBeNull()
    expect(stored()).toBeUndefined()
  })
})

describe('two windows', () => {
  test('that refresh at the same moment both stay signed in', async () => {
    const api = await startRotatingApi()
    const first = await signedInPage(api.apiBase)
    // Both windows now hold `refresh-1`, which works once. The later one has to go on with the
    // `refresh-2` that the earlier one stored, or it would be refused.
    const second = await signedInPage(api.apiBase, first.storage)
    const expired = vi.fn()
    first.tokens.onSessionExpired(expired)
    second.tokens.onSessionExpired(expired)
    const renewed = await Promise.all([
      first.tokens.refreshSingleFlight(),
      second.tokens.refreshSingleFlight(),
    ])
    // Sorted because either window may come first.
    expect(renewed.sort()).toEqual(['access-2', 'access-3'])
    expect(expired).not.toHaveBeenCalled()
    expect(first.stored()).toBe('refresh-3')
  })

  test('a window whose token is refused leaves a newer stored one alone', async () => {
    const api = await startRotatingApi()
    const { tokens, storage, stored } = await signedInPage(api.apiBase)
    // Written past the page, as another window would do it: the page still has `refresh-1` in
    // memory.
    storage.set(
      'tovu-mallo-session',
      JSON.stringify({ refreshToken: 'of somebody else', user: { email: 'x@y.z' } }),
    )
    const expired = vi.fn()
    tokens.onSessionExpired(expired)
    // This window's own session ends and its listener hears of it, but the record stays, since its
    // token is not the one that was refused.
    tokens.clearSession({ expired: true })
    expect(expired).toHaveBeenCalledOnce()
    expect(stored()).toBe('of somebody else')
  })

  test('choosing a workspace does not write back a token that another window has replaced', async () => {
    const { tokens, storage, stored } = await signedInPage('http://127.0.0.1:1')
    storage.set('tovu-mallo-session', JSON.stringify({ refreshToken: 'refresh-9' }))
    tokens.setSessionOrg('org-2')
    expect(stored()).toBe('refresh-9')
  })
})

test('the access token is renewed before it ends, and not used in its last minute', async () => {
  const api = await startRotatingApi()
  const { tokens } = await signedInPage(api.apiBase)
  // Faked before the session is stored, so that a renewal timer set by `storeSession` is under the
  // test's control.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  try {
    tokens.storeSession({ accessToken: 'fresh', refreshToken: 'refresh-1' })
    expect(tokens.syncAuthHeaders()).toEqual({ Authorization: 'Bearer fresh' })
    // Moves the clock without firing timers: the token is already too old to use, yet no renewal
    // has begun. Advancing the timers below starts it.
    vi.setSystemTime(Date.now() + 27 * 60_000)
    expect(tokens.syncAuthHeaders()).toBeNull()
    vi.advanceTimersByTime(27 * 60_000)
  } finally {
    // The API's 30 ms delay uses `setTimeout` too, so the refresh could not finish while timers
    // are faked.
    vi.useRealTimers()
  }
  await vi.waitFor(() => expect(tokens.syncAuthHeaders()).toEqual({ Authorization: 'Bearer access-2' }))
})
