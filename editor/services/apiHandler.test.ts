// @vitest-environment node
import { describe, expect, test, vi } from 'vitest'
import { startApiServer, type TestAnswer } from './testing/apiServer'
import { openEditorPage } from './testing/editorPage'

const app = { slug: 'tovu-mallo-desktop', version: '1.2.0', channel: 'beta' }

/**
 * Every request gets the same answer. With `auth` as 'token' the handler doesn't try to refresh
 * the session, so a 401 is reported at once. The slash added to `apiBase` checks that paths are
 * still joined with a single one.
 */
async function pageAnswered(answer: TestAnswer, auth: 'token' | undefined = 'token') {
  const onAuthFailure = vi.fn()
  const server = await startApiServer(() => answer)
  const getAuthHeaders = () => ({ Authorization: 'Bearer secret' })
  const connection = { apiBase: `${server.apiBase}/`, auth, getAuthHeaders, onAuthFailure }
  return { ...server, onAuthFailure, ...(await openEditorPage({ app, connection })) }
}

describe('a request', () => {
  test('carries identity, session and body', async () => {
    const { ApiHandler, requests } = await pageAnswered({ body: { fine: true } })
    // No body is passed here, yet `{}` is sent, because `post` fills in an empty record.
    expect(await ApiHandler.post('/things')).toEqual({ data: { fine: true }, status: 200, error: null })
    // The lower-case name has to replace the default `Accept` instead of being joined to it.
    await ApiHandler.get('/things', { headers: { accept: 'text/plain' } })
    const [posted, got] = requests
    expect(posted).toMatchObject({ method: 'POST', path: '/things', body: '{}' })
    expect(posted?.headers).toMatchObject({
      'content-type': 'application/json',
      authorization: 'Bearer secret',
      'x-tovu-app': 'tovu-mallo-desktop/1.2.0',
      'x-tovu-app-channel': 'beta',
    })
    expect(got?.body).toBe('')
    expect(got?.headers.accept).toBe('text/plain')
    expect(got?.headers['content-type']).toBeUndefined()
  })

  test('shows the session to no other host, and lets no other host end it', async () => {
    const { ApiHandler, onAuthFailure, requests } = await pageAnswered({})
    // A second server on another port stands for a foreign host. Its 401 would be reported as a
    // lost session if it came from the API's own address.
    const other = await startApiServer(() => ({ status: 401 }))
    await ApiHandler.get(`${other.apiBase}/file`)
    expect(other.requests).toHaveLength(1)
    expect(other.requests[0]?.headers).not.toHaveProperty('authorization')
    expect(other.requests[0]?.headers).not.toHaveProperty('x-tovu-app')
    expect(onAuthFailure).not.toHaveBeenCalled()
    expect(requests).toHaveLength(0)
  })

  test('without an answer has status 0; without a shell it is refused', async () => {
    const { ApiHandler, installEditorShell } = await openEditorPage({
      connection: { apiBase: 'http://127.0.0.1:1' },
    })
    // The refused connection makes `fetch` reject, which the handler turns into an answer with
    // status 0.
    expect(await ApiHandler.get('/x')).toMatchObject({ data: null, status: 0, error: expect.any(String) })
    // Without a shell a relative path has no base. That error is thrown before the handler's
    // `try`, so it rejects the call instead of becoming an answer.
    installEditorShell(null)
    await expect(ApiHandler.get('/x')).rejects.toThrow('nothing knows which server to call')
  })
})

const full = { code: 'STORAGE_QUOTA_EXCEEDED', message: 'No room left.' }

describe('a failed answer', () => {
  // `reported` is what the connection hears, and `refused` marks a full storage. The quota code
  // may stand at the top, in a record, in a JSON text or as the bare error. It counts only with
  // 402, 403 or 413, so the last row is an ordinary failure although its body equals the one
  // before. A 403 that is a refusal is not reported.
  test.each([
    { status: 400, body: 'plain words', error: 'Request failed (400)' },
    { status: 409, body: { code: 'stale_write', message: 'Moved on' }, error: 'Moved on' },
    { status: 401, body: { error: 'Who?' }, error: 'Who?', reported: 'unauthorized' },
    { status: 403, body: {}, error: 'Request failed (403)', reported: 'forbidden' },
    { status: 413, body: { error: JSON.stringify(full) }, error: 'No room left.', refused: true },
    { status: 403, body: { error: full }, error: 'No room left.', refused: true },
    { status: 402, body: { message: full }, error: 'No room left.', refused: true },
    { status: 403, body: { error: full.code }, error: 'Your cloud storage is full.', refused: true },
    { status: 413, body: { code: full.code, error: 'Buy more' }, error: 'Buy more', refused: true },
    { status: 400, body: { code: full.code, error: 'Buy more' }, error: 'Buy more' },
  ])('$status $body', async ({ status, body, error, reported, refused }) => {
    const { ApiHandler, onAuthFailure } = await pageAnswered({ status, body })
    const answer = await ApiHandler.get('/x')
    expect(answer).toMatchObject({ data: null, status, error, body })
    expect(answer.refusal).toEqual(refused && { code: full.code, message: error })
    // Flattening the calls gives the exact list of reports, so an unexpected or doubled one fails
    // as well.
    expect(onAuthFailure.mock.calls.flat()).toEqual(reported ? [reported] : [])
  })
})
