/*
 * Checks how the current shell is found and what depends on it: settings storage, shared state,
 * the workspace and the client id. The installed shell belongs to the module and outlives a test,
 * so it is set back to null after each one.
 */
import { createApp, defineComponent } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { createEditorShell, currentEditorShell, installEditorShell, requireEditorShell } from './editorShell'
import type { EditorShell } from './editorShell'
import { useActiveOrg, useSharedState } from './sharedState'
import { editorStorage } from './storage'
import { openEditorPage, sharedStorage } from './testing/editorPage'

const shellOf = (apiBase: string, orgId?: string): EditorShell => ({
  platform: 'desktop',
  capabilities: {},
  connection: { apiBase, orgId },
})

afterEach(() => installEditorShell(null))

test('an application’s own shell wins over the page’s while its components are set up', () => {
  // This has to come before the first install, while there is neither a provided nor an installed
  // shell.
  expect(requireEditorShell).toThrow('No shell installed')
  installEditorShell(shellOf('page'))
  const seen: (string | undefined)[] = []
  // Records what is found at the moment of the call: inside `setup` a provided shell can be
  // injected, outside a component only the installed one is left.
  const look = () => void seen.push(currentEditorShell()?.connection.apiBase)
  const Probe = defineComponent({ setup: () => (look(), () => null) })
  createApp(Probe)
    .use(createEditorShell(shellOf('own')))
    .mount(document.createElement('div'))
  // This application was given no shell, so the injection yields null and the page's is used.
  createApp(Probe).mount(document.createElement('div'))
  look()
  expect(seen).toEqual(['own', 'page', 'page'])
})

test('without a host, settings lie in the page, and a storage that throws reads as empty', () => {
  editorStorage().set('a', '1')
  expect(localStorage.getItem('a')).toBe('1')
  const denied = () => {
    throw new Error('denied')
  }
  vi.stubGlobal('localStorage', { getItem: denied, setItem: denied })
  expect(editorStorage().get('a')).toBeNull()
  expect(() => editorStorage().set('a', '2')).not.toThrow()
  vi.unstubAllGlobals()
})

test('shared state has one value per key; the connection decides on the workspace', () => {
  const first = useSharedState('key', () => 1)
  // The second factory's 2 is not used: the key already has its ref, which still holds 1.
  expect(useSharedState('key', () => 2)).toBe(first)
  expect(first.value).toBe(1)
  installEditorShell(shellOf('', 'one'))
  const { orgId } = useActiveOrg()
  installEditorShell(shellOf('', 'two'))
  // The ref stays the same across installs while its value follows the new connection, from "one"
  // to "two".
  expect(useActiveOrg().orgId).toBe(orgId)
  expect(orgId.value).toBe('two')
  // With no workspace in the connection, a value that is assigned by hand stays.
  installEditorShell(shellOf(''))
  orgId.value = 'chosen'
  expect(useActiveOrg().orgId.value).toBe('chosen')
})

test('a window opened later has the same client id', async () => {
  const storage = sharedStorage()
  const clientId = async () => {
    await openEditorPage({ storage, connection: { apiBase: '' } })
    // Imported only once the page is open, because `getClientId` asks the current shell for its
    // storage on the first call and then holds the id in its module.
    return (await import('./clientId')).getClientId()
  }
  const id = await clientId()
  expect(id).toMatch(/^mallo-[0-9a-z]+$/)
  expect(await clientId()).toBe(id)
})
