// @vitest-environment node
import { expect, test, vi } from 'vitest'
import type { AuthConfig } from './editorShell'
import { startApiServer, type TestAnswer } from './testing/apiServer'
import { openEditorPage, sharedStorage } from './testing/editorPage'

/**
 * Without an `id`, so what these tests check about a person rests on the email address.
 */
const ada = { firstName: 'Ada', email: 'ada@example.org' }
const tokens = { accessToken: 'access', refreshToken: 'refresh', user: ada }
const home = { id: 'home', name: 'Home' }
const work = { id: 'work', name: 'Work' }
/**
 * A stored session that already names a workspace, which lets a start skip the choice between two.
 */
const remembered = { 'tovu-mallo-session': JSON.stringify({ refreshToken: 'old', orgId: 'work', user: ada }) }

/** The sign-in screens of a page whose server gives these answers, by "METHOD /path". */
async function authPage(
  answers: Record<string, TestAnswer | Promise<TestAnswer> | undefined>,
  { stored = {}, config = {} }: { stored?: Record<string, string>; config?: AuthConfig } = {},
) {
  // The answer is looked up when the request arrives, so a test can change `answers` halfway to
  // let the server fail or recover. A promise as the answer holds the request open until the test
  // resolves it. Whatever isn't listed gets a 500.
  const server = await startApiServer(({ method, path }) => answers[`${method} ${path}`] ?? { status: 500 })
  const storage = sharedStorage(new Map(Object.entries(stored)))
  const forgetLocalMedia = vi.fn(async (_person?: string) => undefined)
  const giveBackLocalMedia = vi.fn(async (_person: string) => undefined)
  const connection = { apiBase: server.apiBase, auth: config }
  const page = await openEditorPage({ storage, forgetLocalMedia, giveBackLocalMedia, connection })
  page.account.configureAuth(config, server.apiBase)
  // Requests without a body are left out. That way `/organizations` yields the posts that create a
  // workspace, not the requests that list them.
  const sent = (path: string) =>
    server.requests
      .filter(request => request.path === path && request.body)
      .map(({ body }) => JSON.parse(body))
  return {
    ...page,
    auth: page.account.useEditorAuth(),
    storage,
    forgetLocalMedia,
    giveBackLocalMedia,
    sent,
    server,
    answers,
  }
}

const signedIn = (organizations = [home, work]) => ({
  'POST /auth/login': { body: { ...tokens, organizations } },
})

// A single workspace is entered without asking, two lead to the choice, and a preferred one that
// is in the list spares the person that choice.
test.each([
  { organizations: [home], config: {}, step: 'ready', orgId: 'home' },
  { organizations: [home, work], config: {}, step: 'chooseOrg', orgId: null },
  { organizations: [home, work], config: { preferOrgId: 'work' }, step: 'ready', orgId: 'work' },
])(
  'sign-in leads to $step with $organizations.length workspaces',
  async ({ organizations, config, step, orgId }) => {
    const { auth, sent, currentEditorShell } = await authPage(signedIn(organizations), { config })
    // Nothing is stored here, so the start ends at the sign-in form without asking for new tokens.
    await auth.restore()
    expect(auth.step.value).toBe('signIn')
    await auth.signIn(' ada@example.org ', 'pw')
    expect(sent('/auth/login')).toEqual([{ email: 'ada@example.org', password: 'pw' }])
    expect([auth.step.value, auth.activeOrgId.value]).toEqual([step, orgId])
    // The shell's connection gets its workspace and headers when a workspace is chosen, so there
    // is nothing more to check while the choice is open.
    if (!orgId) return
    const { connection } = currentEditorShell() ?? {}
    expect(connection?.orgId).toBe(orgId)
    expect(connection?.getAuthHeaders?.()).toEqual({ Authorization: 'Bearer access' })
  },
)

test('a new account gets a workspace named after its company', async () => {
  const company = 'x'.repeat(120)
  // The confirmation answers without `organizations`, which counts as having none and makes the
  // page create one. The list stays empty afterwards, so the workspace has to come from the answer
  // to the creation itself.
  const { auth, sent, storage } = await authPage({
    'POST /auth/signup': { body: {} },
    'POST /auth/verify-email': { body: tokens },
    'POST /organizations': { body: home },
    'GET /organizations': { body: [] },
  })
  const form = {
    firstName: ' Ada ',
    lastName: '',
    email: 'ada@example.org',
    password: 'p',
    passwordConfirmation: 'p',
  }
  await auth.createAccount({ ...form, companyName: company })
  // The company name is not part of the sign-up request, and a blank last name is sent as null.
  // The name is kept on the device until the address is confirmed.
  expect(sent('/auth/signup')).toEqual([{ ...form, firstName: 'Ada', lastName: null }])
  expect(auth.step.value).toBe('verifyEmail')
  await auth.confirmEmail(' 123456 ')
  expect(sent('/auth/verify-email')).toEqual([{ email: 'ada@example.org', code: '123456' }])
  // 120 characters are cut to the 100 that a workspace name may have.
  expect(sent('/organizations')).toEqual([{ name: company.slice(0, 100) }])
  expect(auth.activeOrgId.value).toBe('home')
  expect(storage.get('tovu-mallo-pending-company')).toBeNull()
})

test('a second factor can be sent another way', async () => {
  const challenge = {
    requiresMfa: true,
    mfaToken: 'm',
    defaultMethod: 'totp',
    availableMethods: ['totp', 'sms'],
  }
  const { auth, sent } = await authPage({
    'POST /auth/login': { body: challenge },
    'POST /auth/resend-mfa': { body: {} },
    'POST /auth/verify-mfa': { body: { ...tokens, organizations: [home] } },
  })
  await auth.signIn('ada@example.org', 'pw')
  // This method is already the current one, so no request goes out; the single request expected
  // below comes from the switch to `sms`.
  await auth.useTwoFactorMethod('totp')
  await auth.useTwoFactorMethod('sms')
  expect(sent('/auth/resend-mfa')).toEqual([{ email: 'ada@example.org', mfaToken: 'm', method: 'sms' }])
  expect(auth.mfa.value?.method).toBe('sms')
  await auth.submitTwoFactor('42')
  expect(auth.step.value).toBe('ready')
})

// A 401 refuses the session for good, unlike the 503 of the next test, after which the page keeps
// asking.
test.each([
  { refresh: { body: tokens }, step: 'ready', error: '' },
  { refresh: { status: 401 }, step: 'signIn', error: 'Your session expired. Please sign in again.' },
])('a start with a stored session ends at $step after $refresh', async ({ refresh, step, error }) => {
  const answers = { 'POST /auth/refresh': refresh, 'GET /organizations': { body: [home, work] } }
  const { auth } = await authPage(answers, { stored: remembered })
  await auth.restore()
  expect([auth.step.value, auth.error.value]).toEqual([step, error])
  if (step === 'ready') expect(auth.activeOrgId.value).toBe('work')
})

test.each(['POST /auth/refresh', 'GET /organizations'])(
  'a start without an answer to %s says so, and goes on when the server is back',
  async silent => {
    // Only these two are faked, because the requests go to a real local server and need the rest
    // of the event loop to run.
    vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
    const healthy = { 'POST /auth/refresh': { body: tokens }, 'GET /organizations': { body: [home, work] } }
    const { auth, answers } = await authPage(
      { ...healthy, [silent]: { status: 503 } },
      { stored: remembered },
    )
    await auth.restore()
    expect([auth.step.value, auth.error.value]).toEqual([
      'signIn',
      expect.stringContaining('can’t be reached'),
    ])
    // The server reads this same object for each request, so it is healthy from here on.
    Object.assign(answers, healthy)
    // Matches the five seconds that the page waits before it asks again.
    await vi.advanceTimersByTimeAsync(5000)
    await vi.waitFor(() => expect([auth.step.value, auth.activeOrgId.value]).toEqual(['ready', 'work']))
    expect(auth.error.value).toBe('')
    vi.useRealTimers()
  },
)

test('a server that is back opens nothing over a form that somebody has gone on to', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  const { auth, answers, server } = await authPage(
    { 'POST /auth/refresh': { body: tokens }, 'GET /organizations': { status: 503 } },
    { stored: remembered },
  )
  await auth.restore()
  let answer = () => {}
  // The executor runs at once, so `answer` is already the function that releases the held request
  // when the test calls it.
  answers['GET /organizations'] = new Promise(resolve => (answer = () => resolve({ body: [home] })))
  const asked = () => server.requests.filter(({ path }) => path === '/organizations').length
  await vi.advanceTimersByTimeAsync(5000)
  // One request came from the start, the second from the retry. The form must change while that
  // second one is still open, or the test would prove nothing.
  await vi.waitFor(() => expect(asked()).toBe(2))
  vi.useRealTimers()
  auth.goTo('signUp')
  answer()
  // Real time has to pass for the released answer to arrive, which is why the real timers are back
  // before this.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(auth.step.value).toBe('signUp')
})

test('a session that ends over an open editor resumes in the same workspace', async () => {
  const { auth, account, ApiHandler, answers, ...shell } = await authPage(signedIn())
  await auth.restore()
  await auth.signIn('ada@example.org', 'pw')
  auth.chooseOrg('work')
  // The request is refused and so is the refresh, which ends the session. The editor was open, so
  // the page notes whom to ask again and shows no error.
  Object.assign(answers, { 'GET /x': { status: 401 }, 'POST /auth/refresh': { status: 401 } })
  await ApiHandler.get('/x')
  expect([auth.step.value, auth.reauth.value, auth.error.value]).toEqual([
    'signIn',
    { orgId: 'work', email: 'ada@example.org' },
    '',
  ])
  // The server offers two workspaces again; the one noted when the session ended is entered
  // without a choice.
  await auth.signIn('ada@example.org', 'pw')
  expect([auth.step.value, auth.reauth.value, auth.activeOrgId.value]).toEqual(['ready', null, 'work'])

  // Somebody else finds nothing open.
  await ApiHandler.get('/x')
  // The step is checked inside the callback: what the last person left open is dealt with before
  // the next one gets in.
  const leaveProject = vi.fn(async () => expect(auth.step.value).toBe('signIn'))
  account.beforeSignOut(leaveProject)
  answers['POST /auth/login'] = {
    body: { ...tokens, user: { email: 'leo@example.org' }, organizations: [home] },
  }
  await auth.signIn('leo@example.org', 'pw')
  expect([auth.step.value, leaveProject.mock.calls.length]).toEqual(['ready', 1])

  // Who signs out instead gets back what they had chosen on this device, too.
  await ApiHandler.get('/x')
  // The session is already over and `user` is empty, so the person is taken from the note about
  // signing in again. Both calls must get the same mark, or the media could not be matched to them
  // later.
  await auth.signOut()
  expect(shell.forgetLocalMedia.mock.lastCall).toEqual([shell.giveBackLocalMedia.mock.lastCall?.[0]])
})

test('signing out forgets the session, here and on the server', async () => {
  const { auth, answers, sent, storage, ...shell } = await authPage(signedIn([home]))
  await auth.signIn('ada@example.org', 'pw')
  await auth.signOut()
  expect([auth.step.value, auth.notice.value]).toEqual(['signIn', 'You have been signed out.'])
  expect(storage.get('tovu-mallo-session')).toBeNull()
  // The default keeps the destructuring from throwing where there was no call; the match below
  // then fails instead.
  const [[person] = []] = shell.giveBackLocalMedia.mock.calls
  expect(person).toMatch(/^[\da-f]{16}$/)
  expect(shell.forgetLocalMedia.mock.calls).toEqual([[person]])
  // Signing out doesn't wait for the server, so the request may arrive after `signOut` has
  // resolved.
  await vi.waitFor(() => expect(sent('/auth/logout')).toEqual([{ refreshToken: 'refresh' }]))
  answers['POST /auth/login'] = { status: 422 }
  await auth.signIn('ada@example.org', 'wrong')
  // The attempt fails, yet the notice about having signed out is gone, since it is cleared before
  // the request.
  expect([auth.step.value, auth.notice.value]).toEqual(['signIn', ''])
})

test('who signs out in one window has left the others too', async () => {
  const { auth, answers, ApiHandler, storage } = await authPage(signedIn([home]))
  const key = 'tovu-mallo-signed-out'
  await auth.signIn('ada@example.org', 'pw')
  await auth.signOut()
  const noted = storage.get(key) ?? ''
  await auth.signIn('ada@example.org', 'pw')
  // Signing in again removes the person's own mark. Left in place, it would turn the next expiry
  // into a sign-out.
  expect([noted, storage.get(key)]).toEqual([expect.stringMatching(/./), null])

  // Puts the mark back as another window would, while this one still holds a session.
  storage.set(key, noted)
  Object.assign(answers, { 'GET /x': { status: 401 }, 'POST /auth/refresh': { status: 401 } })
  await ApiHandler.get('/x')
  // The expiry starts the sign-out without waiting for it, so the notice can come later than the
  // answer to `/x`.
  await vi.waitFor(() => expect(auth.notice.value).toBe('You have been signed out.'))
  expect([auth.step.value, auth.reauth.value]).toEqual(['signIn', null])
})

test('who creates an account stays at it, whatever the last person still had on its way', async () => {
  const { auth, answers, ApiHandler } = await authPage(signedIn([home]))
  await auth.signIn('ada@example.org', 'pw')
  await auth.signOut()
  auth.goTo('signUp')
  answers['GET /x'] = { status: 401 }
  // The refusal reaches a page where nobody is signed in any more, so it must neither change the
  // form nor show an error.
  await ApiHandler.get('/x')
  expect([auth.step.value, auth.error.value]).toEqual(['signUp', ''])
})

test('a request of the last person is neither repeated by the next one nor ends their session', async () => {
  const { auth, answers, ApiHandler, server } = await authPage(signedIn([home]))
  await auth.signIn('ada@example.org', 'pw')
  let refuse = () => {}
  // Held open so that the refusal arrives after the next person has signed in.
  answers['POST /x'] = new Promise(resolve => (refuse = () => resolve({ status: 401 })))
  const late = ApiHandler.post('/x')
  await auth.signOut()
  answers['POST /auth/login'] = {
    body: { ...tokens, user: { email: 'leo@example.org' }, organizations: [home] },
  }
  await auth.signIn('leo@example.org', 'pw')
  refuse()
  expect(await late).toMatchObject({ status: 401 })
  // A second request would mean that the first person's call had been repeated with the second
  // person's tokens.
  expect(server.requests.filter(({ path }) => path === '/x')).toHaveLength(1)
  expect(auth.step.value).toBe('ready')
})

test('a failed action shows the server’s sentence, else its own, and stays on its step', async () => {
  const { auth, answers } = await authPage({
    'POST /auth/login': { status: 422, body: { errors: [{ message: 'No.' }] } },
  })
  auth.goTo('signIn')
  await auth.signIn('a', 'b')
  expect([auth.error.value, auth.busy.value, auth.step.value]).toEqual(['No.', false, 'signIn'])
  // A success without a body carries no tokens, so it counts as a failure and the page's own
  // sentence is shown.
  answers['POST /auth/login'] = { status: 200 }
  await auth.signIn('a', 'b')
  expect(auth.error.value).toBe('Could not sign in.')
})
