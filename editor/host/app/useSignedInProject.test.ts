import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, type Ref } from 'vue'
import { useSignedInProject } from './useSignedInProject'

const auth = { step: ref('ready'), reauth: ref<object | null>(null), activeOrgId: ref<string | null>('mine') }
vi.mock('../../services/accountSession', () => ({ useEditorAuth: () => auth }))
vi.mock('../../services/editorShell', () => ({
  currentEditorShell: () => ({ connection: { orgId: auth.activeOrgId.value } }),
}))
const session = {
  open: ref(true),
  projectName: ref('Trip'),
  close: () => void (session.open.value = false),
  noteSessionRenewed: vi.fn(),
  flushSave: vi.fn(),
}
vi.mock('../../services/project/useEditorSession', () => ({ useEditorSession: () => session }))

let isReady: Ref<boolean>
beforeEach(() => {
  session.open.value = true
  session.flushSave.mockClear()
  Object.assign(auth, { step: ref('ready'), reauth: ref(null), activeOrgId: ref('mine') })
  isReady = ref(true)
  const scope = effectScope()
  scope.run(() => useSignedInProject(true, isReady))
  return () => scope.stop()
})

/** The session ended over the open editor, and the person signed in again. */
async function renewInto(workspace: string) {
  Object.assign(auth.step, { value: 'signIn' })
  auth.reauth.value = { orgId: 'mine' }
  auth.activeOrgId.value = null
  await nextTick()
  expect(session.open.value).toBe(true)
  auth.activeOrgId.value = workspace
  auth.reauth.value = null
  auth.step.value = 'ready'
  await nextTick()
}

test('a renewed session saves at once what waited for it', async () => {
  await renewInto('mine')
  expect(session.open.value).toBe(true)
  expect(session.flushSave).toHaveBeenCalledExactlyOnceWith('mine')
})

test('a project is never saved into another workspace', async () => {
  await renewInto('other')
  expect(session.open.value).toBe(false)
  expect(session.flushSave).not.toHaveBeenCalled()
})

test('signing out closes the project', async () => {
  isReady.value = false
  await nextTick()
  expect(session.open.value).toBe(false)
})
