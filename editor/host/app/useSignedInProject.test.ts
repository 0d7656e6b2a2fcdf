/*
 * Plays sign-outs and sign-ins over an open editor, to see what becomes of the project and the
 * copied clips. `start` leaves a project that is kept on the device and still owed to the cloud.
 * `renewAs` then ends the session, signs somebody in, and hands back the `fetch` mock, so that a
 * test can read what was sent.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { newDevice, openPage, snapshot, titleOf, type Device } from '../../services/project/testing/device'

const auth = {
  step: ref('ready'),
  reauth: ref<object | null>(null),
  activeOrgId: ref<string | null>(null),
  organizations: ref([]),
}
// `vi.mock` is hoisted above `auth`, so the factory may reach it only from a function that is
// called later.
vi.mock('../../services/accountSession', () => ({ useEditorAuth: () => auth, beforeSignOut: () => {} }))
afterEach(() => vi.unstubAllGlobals())

/** A window in which Ada begins a project that the cloud does not get. */
async function start() {
  const device = newDevice()
  // Rejects as `fetch` does without a network; the save below then stays on the device and
  // `serverBehindSince` is set.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('No connection')))
  const connection = { apiBase: 'http://cloud.test', orgId: 'mine' }
  const { session } = await openPage(device, connection)
  const { storeSession, clearSession } = await import('../../services/sessionTokens')
  const signIn = (person: string) =>
    storeSession({
      accessToken: 'a',
      refreshToken: 'r',
      user: { id: person, email: `${person}@example.org` } as never,
    })
  signIn('ada')
  // New refs for each test, put in place before `useSignedInProject` runs, because it takes them
  // out of `auth` once and watches those.
  Object.assign(auth, { step: ref('ready'), reauth: ref(null), activeOrgId: ref('mine') })
  const isReady = ref(true)
  const { useSignedInProject } = await import('./useSignedInProject')
  const scope = effectScope()
  scope.run(() => useSignedInProject(true, isReady))
  session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30 })
  session.queueSave('mine', () => snapshot('ada’s'))
  await session.flushSave('mine')
  expect(session.serverBehindSince.value).not.toBeNull()

  /** The session ended over the open editor, and somebody signed in. */
  async function renewAs(person: string, workspace: string) {
    clearSession()
    Object.assign(auth.step, { value: 'signIn' })
    auth.reauth.value = { orgId: 'mine' }
    auth.activeOrgId.value = null
    await nextTick()
    // A missing workspace alone closes nothing: the project stays until it is known who signs in.
    expect(session.open.value).toBe(true)
    signIn(person)
    // Each call makes its own `Response`, since a body can be read only once.
    const sent = vi.fn((_address: string) =>
      Promise.resolve(Response.json({ files: [], fileId: 'f', contentHash: 'h' })),
    )
    vi.stubGlobal('fetch', sent)
    // All three are set in one tick. The watchers run afterwards, so the one on `reauth` already
    // finds `step` at `ready` and flushes the save.
    auth.activeOrgId.value = workspace
    auth.reauth.value = null
    auth.step.value = 'ready'
    await vi.waitFor(() => expect([session.open.value, session.saveState.value]).not.toContain('error'))
    // Gives unwanted requests real time to turn up before a test looks at `sent`.
    await new Promise(resolve => setTimeout(resolve, 20))
    return sent
  }
  return { device, session, isReady, renewAs, signIn, stop: () => scope.stop() }
}

/**
 * Reads the vault itself, whoever is signed in.
 */
const titles = (device: Device) =>
  [...device.vault.values()].map(({ json }) => titleOf(JSON.parse(json).composition))

test('a renewed session saves at once what waited for it, and nobody is told to sign in any more', async () => {
  const { session, renewAs, stop } = await start()
  const { useProjectLibrary } = await import('../../services/project/library/useProjectLibrary')
  const { error } = useProjectLibrary()
  error.value = 'Please sign in.'
  await renewAs('ada', 'mine')
  expect([session.open.value, session.saveState.value, error.value]).toEqual([true, 'saved', ''])
  stop()
})

test('somebody else neither sees nor sends the project, and it is there when its person is back', async () => {
  const { device, session, renewAs, stop, signIn } = await start()
  const sent = await renewAs('bob', 'mine')
  expect([session.open.value, session.serverBehindSince.value]).toEqual([false, null])
  expect(sent).not.toHaveBeenCalled()
  // The project was closed, not deleted: its draft is still on the device, and `keptDrafts` lists
  // it for Ada but not for Bob.
  expect(titles(device)).toEqual(['ada’s'])

  const { keptDrafts } = await import('../../services/project/drafts')
  expect(await keptDrafts('mine')).toEqual([])
  signIn('ada')
  expect(await keptDrafts('mine')).toMatchObject([{ projectName: 'Trip' }])
  stop()
})

test('in another workspace the project is closed, and saved into its own', async () => {
  const { session, renewAs, stop } = await start()
  const sent = await renewAs('ada', 'other')
  expect(session.open.value).toBe(false)
  const addresses = sent.mock.calls.map(([address]) => address)
  // The save goes to the workspace in which the project was begun, although `other` is the active
  // one by now.
  expect(addresses).toContain('http://cloud.test/organizations/mine/video-editor/video-projects')
  expect(addresses.filter(address => address.includes('/other/'))).toEqual([])
  stop()
})

test('copied clips are pasted by who copied them, in the same workspace, and by nobody else', async () => {
  const { signIn, stop } = await start()
  const comeIn = async (person: string, workspace: string) => {
    // Coming back to the same workspace has to count as a change. Without the empty tick in
    // between, the ref would end at its old value and the watcher would not run.
    auth.activeOrgId.value = null
    await nextTick()
    signIn(person)
    auth.activeOrgId.value = workspace
    await nextTick()
  }
  // Notes the first place. Without it, the first paste check would itself be a change of place and
  // would empty the clipboard.
  await comeIn('ada', 'mine')
  const { createCompositionStore } = await import('../../model/store')
  const comp = createCompositionStore()
  comp.init([])
  comp.addTextClip('Hello', 0)
  comp.setSelection(comp.composition.clips.map(({ id }) => id))
  const canPasteAs = async (person: string, workspace: string) => {
    // Copied afresh by whoever was in last, so each check covers one change: the same place keeps
    // the clips, another workspace drops them, and so does another person in that workspace.
    comp.copySelection()
    await comeIn(person, workspace)
    return comp.hasClipboard()
  }
  expect(await canPasteAs('ada', 'mine')).toBe(true)
  expect(await canPasteAs('ada', 'other')).toBe(false)
  expect(await canPasteAs('bob', 'other')).toBe(false)
  stop()
})

test('signing out closes the project', async () => {
  const { session, isReady, stop } = await start()
  // `activeOrgId` is left alone, so it is the watch on `isReady` that closes the project here.
  isReady.value = false
  await nextTick()
  expect(session.open.value).toBe(false)
  stop()
})
