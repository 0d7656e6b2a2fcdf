// @vitest-environment-options { "url": "http://app.localhost/" }
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AuthConfig } from '../services/editorShell'
import { startApiServer, type TestAnswer } from '../services/testing/apiServer'
import { openEditorPage, sharedStorage } from '../services/testing/editorPage'

/**
 * Repeats an assertion until it passes or time runs out, as the gate changes only after answers
 * have come over the network.
 */
const eventually = vi.waitFor
// Missing in the test's page; dialogs watch it.
vi.stubGlobal('visualViewport', new EventTarget())

/**
 * They let the page at app.localhost read answers from an API on another origin.
 */
const headers = { 'access-control-allow-origin': 'http://app.localhost', 'access-control-allow-headers': '*' }
/**
 * A new storage at each call, already holding a refresh token and a workspace id as if someone had
 * signed in before.
 */
const storedSession = () =>
  sharedStorage(new Map([['tovu-mallo-session', JSON.stringify({ refreshToken: 'r1', orgId: 'w1' })]]))

/**
 * Starts an API that answers by path, opens a page connected to it, and mounts the gate around a
 * textarea that plays the open work. The API comes first because the page needs its base address.
 */
async function openGate(
  answer: (path: string) => TestAnswer,
  {
    auth,
    storage = sharedStorage(),
  }: { auth?: 'token' | AuthConfig; storage?: ReturnType<typeof sharedStorage> },
) {
  // A preflight gets the headers alone, so that a test's 401 or 500 meets the real request.
  const api = await startApiServer(({ method, path }) =>
    method === 'OPTIONS' ? { headers } : { headers, ...answer(path) },
  )
  const page = await openEditorPage({ storage, connection: { apiBase: api.apiBase, auth } })
  // Loaded here and not at the top, so the gate's module first runs when the page has been set up.
  const [{ default: EditorAuthGate }, { createVuetify }] = await Promise.all([
    import('./EditorAuthGate.vue'),
    import('vuetify'),
  ])
  const gate = mount(EditorAuthGate, {
    attachTo: document.body,
    global: { plugins: [createVuetify()] },
    slots: { default: '<textarea class="work"></textarea>' },
  })
  onTestFinished(() => gate.unmount())
  return { ...page, api, gate, auth: page.account.useEditorAuth() }
}

test.each([undefined, 'token' as const])('with sign-in "%s" the host lets people in', async auth => {
  const { gate, api } = await openGate(() => ({ status: 500 }), { auth, storage: storedSession() })
  // Gives pending work a turn first; an empty list of requests would prove little right after the
  // mount.
  await flushPromises()
  expect(gate.find('.work').exists()).toBe(true)
  expect(api.requests).toEqual([])
})

test('without a session it asks for one, and says nothing is wrong', async () => {
  const { gate } = await openGate(() => ({ status: 500 }), { auth: {} })
  await eventually(() => expect(gate.get('h1').text()).toBe('Welcome back'))
  expect([gate.find('.work').exists(), gate.find('.notice').exists()]).toEqual([false, false])
})

test('a refused session leads to the sign-in page with the reason', async () => {
  const refuse = () => ({ status: 401, body: { error: 'expired' } })
  const { gate } = await openGate(refuse, { auth: {}, storage: storedSession() })
  await eventually(() => expect(gate.text()).toContain('Your session expired. Please sign in again.'))
})

test('an expired session is renewed over the work, which stays as it was', async () => {
  const session = { accessToken: 'a', refreshToken: 'r2', user: { email: 'mira@example.com' } }
  // Each path but '/organizations' is answered with this one session object, so renewal and
  // sign-in both get it, along with later changes to it.
  const { gate, auth, account } = await openGate(
    path => ({ body: path === '/organizations' ? [{ id: 'w1', name: 'Films' }] : session }),
    { auth: {}, storage: storedSession() },
  )
  await eventually(() => expect(gate.find('.work').exists()).toBe(true))
  // The element and its typed text serve as the probe: a remount would bring a different textarea
  // with an empty value.
  const work = gate.get<HTMLTextAreaElement>('.work').element
  work.value = 'half a sentence'

  account.expireSession()
  await eventually(() => expect(document.body.textContent).toContain('Sign in again'))
  expect(gate.get('.work').element).toBe(work)
  // Moving to another step keeps the renewal in its dialog over the work.
  auth.goTo('forgot')
  await eventually(() => expect(document.querySelector('.v-dialog h1')?.textContent).toBe('Reset password'))
  await auth.signIn('mira@example.com', 'secret')
  await eventually(() => expect(document.querySelector('.v-dialog h1')).toBeNull())
  expect([gate.get('.work').element, work.value]).toEqual([work, 'half a sentence'])

  account.expireSession()
  // From here on the answers name someone else. The next sign-in must therefore bring a fresh,
  // empty textarea and not the text that the person before had left.
  session.user.email = 'leo@example.com'
  await auth.signIn('leo@example.com', 'secret')
  await eventually(() => expect(gate.get<HTMLTextAreaElement>('.work').element.value).toBe(''))

  await auth.signOut()
  await eventually(() => expect(gate.text()).toContain('You have been signed out.'))
  expect(gate.find('.work').exists()).toBe(false)
})

test('a reset code that is too short is told beside the missing password, and nothing is sent', async () => {
  const { gate, auth, api } = await openGate(() => ({ body: {} }), { auth: {} })
  await auth.requestPasswordReset('mira@example.com')
  await eventually(() => expect(gate.get('h1').text()).toBe('Check your email'))
  // Forgets the request for the reset mail, so the last check counts just what the click sends.
  api.requests.length = 0
  await gate
    .findAll('button')
    .find(button => button.text() === 'Change password')
    ?.trigger('click')
  // One click brings up all three messages, so the check of the code doesn't hide those of the
  // passwords.
  for (const text of ['Enter all 8 characters', 'Choose a password', 'Type your password again'])
    expect(gate.text()).toContain(text)
  expect(api.requests).toEqual([])
})
