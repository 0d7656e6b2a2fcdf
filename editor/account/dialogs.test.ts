// @vitest-environment-options { "url": "http://app.localhost/" }
import { expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateState } from '../../bridge/updates'
import { sharedStorage } from '../services/testing/editorPage'
import { openDialog } from './testing/openDialog'

/**
 * Retries an expectation until it holds or time runs out, for whatever appears only after a
 * request or a render.
 */
const eventually = vi.waitFor

// An empty answer and a failed one must not look alike: after a 500, "Two-factor is off" would be
// a claim nobody checked. Each row therefore pairs a tab with the sentence that only a successful,
// empty answer may bring. The history's body carries `meta` beside `data`, which is what keeps
// `unwrapAccountResponse` from unwrapping it.
test.each([
  {
    tab: 'security',
    allClear: 'Two-factor is off',
    answer: { data: { enabled: false, availableMethods: [] } },
  },
  { tab: 'sessions', allClear: 'Only this device is signed in.', answer: { data: { sessions: [] } } },
  { tab: 'history', allClear: 'Nothing recorded yet.', answer: { data: [], meta: { total: 0 } } },
])('a failed "$tab" says so and can be tried again', async ({ tab, allClear, answer }) => {
  // Read anew at each request, so flipping it repairs the server while the dialog stays open.
  let isDown = true
  const { text, press } = await openDialog(
    () => import('./TovuMalloAccountDialog.vue'),
    () => (isDown ? { status: 500 } : { body: answer }),
    { props: { modelValue: true, openTo: tab } },
  )
  // The failure has to be on screen before the absence of the other text proves anything; while
  // still loading, it would be absent too.
  await eventually(() => expect(text()).toContain('Could not load this.'))
  expect(text()).not.toContain(allClear)
  isDown = false
  await press('Try again')
  await eventually(() => expect(text()).toContain(allClear))
})

// Three components, one rule: what a 401 kept away must load once the session is renewed, without
// a click on anything. Each row names the text shown while refused and the text that has to
// replace it.
test.each([
  {
    what: 'the sign-in history',
    // A function rather than a component, because `openDialog` imports it only after the page and
    // its shell are set up.
    load: () => import('./TovuMalloAccountDialog.vue'),
    props: { modelValue: true, openTo: 'history' },
    refused: 'Could not load this.',
    answer: { data: [], meta: { total: 0 } },
    shown: 'Nothing recorded yet.',
  },
  {
    what: 'the cloud storage',
    load: () => import('./TovuCloudStoragePane.vue'),
    props: { visible: true },
    refused: 'Storage isn’t reporting yet',
    answer: { data: { usedBytes: 0, quotaGb: 7 } },
    shown: 'of 7 GB',
  },
  {
    what: 'where to publish',
    load: () => import('./TovuSocialConnections.vue'),
    props: { orgId: 'w1' },
    refused: 'Please sign in.',
    answer: { data: [{ id: '1', platform: 'youtube', name: 'Clouds' }] },
    shown: 'Clouds',
  },
])('$what, asked for while the session had ended, shows once it is renewed', async view => {
  let hasEnded = true
  const { text } = await openDialog(
    view.load,
    () => (hasEnded ? { status: 401, body: { error: 'Please sign in.' } } : { body: view.answer }),
    { props: view.props },
  )
  // Waits until the refusal was really shown; renewing earlier could let the first request succeed
  // and test nothing.
  await eventually(() => expect(text()).toContain(view.refused))
  hasEnded = false
  const { useEditorSession } = await import('../services/project/useEditorSession')
  // Only the renewal is announced here; the component has to ask again by itself.
  useEditorSession().noteSessionRenewed()
  await eventually(() => expect(text()).toContain(view.shown))
  expect(text()).not.toContain(view.refused)
})

test('history grows page by page, names devices and reasons, and stops at its end', async () => {
  // Thirteen entries make one full page of ten and a rest of three. Entry 1 failed at the second
  // factor and entry 2 has an unknown place, so both special texts are decided on the first page.
  const entries = Array.from({ length: 13 }, (_, id) => ({
    id: String(id),
    success: id !== 1,
    eventType: id === 1 ? 'mfa_failed' : 'login',
    deviceName: 'Studio',
    location: id === 2 ? 'UNKNOWN, ?' : 'Lisbon',
  }))
  const { text, press, button } = await openDialog(
    () => import('./TovuMalloAccountDialog.vue'),
    ({ path }) => {
      // Page 1 gives `slice(0, 10)`, ten entries; page 2 gives `slice(10, 20)`, the last three.
      const page = Number(new URLSearchParams(path.split('?')[1]).get('page') ?? 1)
      return { body: { data: entries.slice(page * 10 - 10, page * 10), meta: { total: 13 } } }
    },
    { props: { modelValue: true, openTo: 'history' } },
  )
  await press('Show more')
  await eventually(() => expect(document.querySelectorAll('.tight')).toHaveLength(13))
  // All 13 of the total are shown, so there is nothing left to ask for.
  expect(button('Show more')).toBeUndefined()
  expect(text()).toContain('Failed sign-in — wrong two-factor code')
  expect(text()).not.toContain('UNKNOWN')
})

test('a version that is no longer served has to be updated, step by step', async () => {
  // Does nothing until the component subscribes; `onUpdateState` then replaces it with a function
  // that reaches the listener.
  let push = (_state: Partial<UpdateState>) => {}
  const shell = {
    app: { slug: 'x', version: '1.0.0' },
    capabilities: { autoUpdate: true },
    checkForUpdates: vi.fn(async () => {}),
    installUpdate: vi.fn(async () => {}),
    onUpdateState: (listen: (state: UpdateState) => void) => {
      // Fills in a complete state, so each step below names only the fields it is about.
      push = state => listen({ phase: 'idle', version: null, percent: 0, message: null, ...state })
      return () => {}
    },
  }
  const { ApiHandler, text, press, button } = await openDialog(
    () => import('./TovuUpdateDialog.vue'),
    () => ({ status: 426, headers: { 'x-tovu-app-latest': '2.0.0' } }),
    { shell },
  )
  // Opening the dialog alone shows nothing; it takes an answer from the server to bring it up.
  expect(text()).not.toContain('Update')
  // The path is arbitrary, since the server here answers each request with 426 and the newest
  // version in a header.
  await ApiHandler.get('/x')
  await eventually(() => expect(text()).toContain('The fix is 2.0.0 — already waiting.'))
  await press('Update now')
  expect(shell.checkForUpdates).toHaveBeenCalledOnce()
  push({ phase: 'downloading', percent: 41.6 })
  // 41.6 is shown rounded, as 42%, and the button is locked while the download runs.
  await eventually(() => expect(button('Downloading… 42%')?.disabled).toBe(true))
  push({ phase: 'error', message: 'The disk is full.' })
  await eventually(() => expect(text()).toContain('The disk is full.'))
  // After a failed download there must still be a way to get the new version.
  expect(button('Download it manually')).toBeDefined()
  push({ phase: 'ready', version: '2.0.0' })
  await press('Restart to install 2.0.0')
  expect(shell.installUpdate).toHaveBeenCalledOnce()
})

test('a skipped version is not offered again, the next one is', async () => {
  // Both dialogs get this same storage, so the second can know what was skipped in the first.
  const shell = { app: { slug: 'x', version: '1.0.0' }, storage: sharedStorage() }
  let latest = '1.1.0'
  const open = () =>
    openDialog(
      () => import('./TovuUpdateDialog.vue'),
      () => ({ headers: { 'x-tovu-app-latest': latest } }),
      { shell },
    )
  const first = await open()
  await first.ApiHandler.get('/x')
  await first.press('Skip this version')
  // `text()` reads the whole body, so the first dialog must be gone before the second is judged.
  first.wrapper.unmount()

  const second = await open()
  await second.ApiHandler.get('/x')
  expect(second.text()).not.toContain('Update available')
  // The skip holds for 1.1.0 alone; a higher number in the header brings the offer back.
  latest = '1.2.0'
  await second.ApiHandler.get('/x')
  await eventually(() => expect(second.text()).toContain('Tovu Mallo 1.2.0'))
})

test('a dismissed notice stays away, and the next one shows at once', async () => {
  const notice = { id: 'a', level: 'warning', title: 'Tonight', message: 'Short break.', dismissible: true }
  const storage = sharedStorage()
  // The server's notice, read at each request; null stands for having none.
  let current: object | null = notice
  const { text, press, api } = await openDialog(
    () => import('./TovuServiceBanner.vue'),
    () => ({ body: { data: current } }),
    { shell: { storage, serviceBanner: { surface: 'desktop' }, app: { slug: 'x', version: '1.0.0' } } },
  )
  await eventually(() => expect(text()).toContain('Short break.'))
  // The shell's `serviceBanner` names no version here, so the query takes 1.0.0 from `app`. The
  // search goes by method because a browser may send an OPTIONS request before the GET.
  expect(api.requests.find(({ method }) => method === 'GET')?.path).toBe(
    '/app/banner?surface=desktop&version=1.0.0',
  )
  await press('Dismiss')
  await eventually(() => expect(document.querySelector('[role="status"]')).toBeNull())
  expect(storage.get('tovu-mallo-dismissed-banners')).toBe('["a"]')
  const { fetchServiceBanner } = await import('./serviceBanner')
  // Only the id differs, and dismissals are kept by id, so this counts as a new notice. Fetching
  // directly spares the test the five minutes until the next poll.
  current = { ...notice, id: 'b' }
  await fetchServiceBanner()
  await eventually(() => expect(document.querySelector('[role="status"]')).not.toBeNull())
  current = null
  await fetchServiceBanner()
  // The height reserved for the notice has to return to zero with it, or the page would keep an
  // empty strip.
  await eventually(() => expect(document.documentElement.style.getPropertyValue('--tv-banner-h')).toBe('0px'))
})

test('destinations tell their health, and go only after a question', async () => {
  // The second place lacks a name and capabilities on purpose: its label falls back to the bare
  // key, as `platformOf` does for platforms it doesn't know, and it counts as unable to take
  // video.
  let places = [
    {
      id: '1',
      platform: 'youtube',
      name: 'Clouds',
      capabilities: { video: true },
      healthStatus: 'requires_reauth',
    },
    { id: '2', platform: 'mastodon', healthStatus: 'error' },
  ]
  const openExternal = vi.fn()
  const { text, press, wrapper, api } = await openDialog(
    () => import('./TovuSocialConnections.vue'),
    ({ method, path }) => {
      if (path.includes('/oauth/start'))
        return { body: { data: { authorizeUrl: 'https://consent.example' } } }
      // One removal empties the whole list, which is why the count reported at the end falls from
      // 2 straight to 0.
      if (method === 'DELETE') places = []
      return { body: { data: places } }
    },
    { props: { orgId: 'w1' }, shell: { openExternal } },
  )
  await eventually(() => expect(text()).toContain('YouTube · needs reconnecting'))
  expect(text()).toContain('mastodon · cannot take video · not working')
  await press('Reconnect')
  await eventually(() => expect(openExternal).toHaveBeenCalledWith('https://consent.example'))
  expect(api.requests.some(({ path }) => path.includes('/youtube/oauth/start?returnTo=https'))).toBe(true)

  await press('Remove')
  await eventually(() => expect(text()).toContain('Remove Clouds?'))
  // Asking the question must not have sent the DELETE yet; that would have emptied `places`.
  expect(places).toHaveLength(2)
  // The second button of the footer confirms; the first is skipped.
  const [, confirm] = [...document.querySelectorAll<HTMLElement>('.v-dialog footer button')]
  confirm?.click()
  await eventually(() => expect(text()).toContain('Nothing connected yet.'))
  // One event for the first load and one for the removal, each with the number of places then
  // known.
  expect(wrapper.emitted('changed')).toEqual([[2], [0]])
})

// The server maps a request, written as method and path, to the sentence saying why it is
// unavailable. The sentence and the disabled button must both appear without a click.
test('where nothing can be published, that is said before a click', async () => {
  const obstacle = 'Publishing to social accounts needs Tovu Cloud.'
  const { text, button } = await openDialog(
    () => import('./TovuSocialConnections.vue'),
    ({ path }) => ({
      body: {
        data: path.endsWith('/missing-services') ? { 'POST /video-editor/export/publish': obstacle } : [],
      },
    }),
    { props: { orgId: 'w1' } },
  )
  await eventually(() => expect(text()).toContain(obstacle))
  expect(button('YouTube')?.disabled).toBe(true)
})

test('an assistant is connected from its row, and a refusal stands under it', async () => {
  const client = {
    id: 'claude-code',
    name: 'Claude Code',
    detail: 'In the terminal',
    installed: true,
    connected: false,
    needsRestart: false,
    manualCommand: 'claude mcp add',
  }
  // The first attempt is refused with a resolved answer, not an exception; later ones succeed and
  // change `client`, as a real connection would change the next listing.
  const connectAgentClient = vi
    .fn()
    .mockResolvedValueOnce({ ok: false, needsRestart: false, error: 'The command is missing.' })
    .mockImplementation(async () => {
      Object.assign(client, { connected: true, needsRestart: true })
      return { ok: true, needsRestart: true }
    })
  const shell = {
    capabilities: { agent: true, agentConnect: true },
    // Hands out a copy, so a later change to `client` shows only after the list is asked for
    // again.
    listAgentClients: async () => [{ ...client }],
    connectAgentClient,
  }
  const { text, press } = await openDialog(
    () => import('./TovuAgentSetup.vue'),
    () => ({}),
    { shell },
  )
  await press('Connect')
  await eventually(() => expect(text()).toContain('The command is missing.'))
  await press('Connect')
  await eventually(() => expect(text()).toContain('Connected — restart it to finish'))
  expect(text()).not.toContain('The command is missing.')
})

test('who has no assistant after four minutes hears of it once', async () => {
  // Has to come before the component mounts, so that its four-minute timer is a fake one. Only
  // these two functions are replaced; dates and intervals stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const corner = Object.assign(document.createElement('div'), { id: 'floating-cards' })
  document.body.append(corner)
  onTestFinished(() => corner.remove())
  // An empty list is enough for the suggestion: it requires that no assistant is connected, not
  // that one is installed.
  const shell = { capabilities: { agentConnect: true }, listAgentClients: async () => [] }
  const { text, press } = await openDialog(
    () => import('./TovuAgentNudge.vue'),
    () => ({}),
    { shell },
  )
  const question = 'Did you know Claude can make these for you?'
  await vi.advanceTimersByTimeAsync(239_000)
  expect(text()).not.toContain(question)
  // 239,000 and 1,000 make the 240,000 milliseconds of `nudgeAfterMs`, so the card is tested on
  // both sides of the limit.
  await vi.advanceTimersByTimeAsync(1000)
  expect(text()).toContain(question)
  await press('No thanks')
  await vi.advanceTimersByTimeAsync(1000)
  expect(text()).not.toContain(question)
})
