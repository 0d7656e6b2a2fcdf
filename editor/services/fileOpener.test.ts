/*
 * Checks where the opener sends each sort of file and what it answers when it can't open one. The
 * editor session is replaced by two spies, so the tests see only which of them was called and with
 * what, while the shell supplies the workspace id.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { installEditorShell } from './editorShell'
import { useFileOpener } from './fileOpener'

const openProject = vi.fn(async () => null)
const openForFile = vi.fn(async () => undefined)

// Vitest lifts this call above the imports, before the two spies exist. That works because they
// are read only when `useEditorSession` is called, and Vue is imported inside the factory.
vi.mock('./project/useEditorSession', async () => {
  const { ref } = await import('vue')
  const session = {
    defaultFolderId: ref(),
    defaultScopeType: ref(),
    defaultScopeId: ref(),
    filesChangedSignal: ref(0),
  }
  return { useEditorSession: () => ({ ...session, openProject, openForFile }) }
})

/**
 * The shell goes in first, so that the opener finds the workspace id in it.
 */
function opener(orgId: string | null) {
  installEditorShell({ platform: 'desktop', capabilities: {}, connection: { apiBase: '', orgId } })
  return useFileOpener()
}

beforeEach(() => void vi.clearAllMocks())

test('projects open as projects, videos as files, anything else not at all', async () => {
  // The workspace is checked before the kind of file, so even a project gets this answer.
  expect(await opener(null).openFileItem({ id: '1', fileName: 'Trip.TVPX' })).toBe('No active organisation')
  const { openFileItem } = opener('org')
  expect(await openFileItem({ id: '1', fileName: 'Trip.TVPX' })).toBeNull()
  expect(openProject).toHaveBeenCalledWith('org', '1', 'Trip')
  expect(await openFileItem({ id: '2', fileName: 'a.mp4', fileUrl: '/s/2' }, { folderId: 'f' })).toBeNull()
  expect(openForFile).toHaveBeenCalledWith(
    expect.objectContaining({
      orgId: 'org',
      folderId: 'f',
      media: expect.objectContaining({ srcUrl: '/s/2' }),
    }),
  )
  // Without a `fileUrl` the refusal comes whatever the type; this item has none.
  expect(await openFileItem({ id: '3', fileName: 'a.txt' })).toBe('That file has no stored video to edit')
})

test('a new video is filed where the person was', () => {
  const { startNewVideo, setupOpen, setupPlace } = opener('org')
  startNewVideo({ folderId: 'f', scopeType: 'org' })
  expect(setupPlace.value).toEqual({ folderId: 'f', scopeType: 'org' })
  expect(setupOpen.value).toBe(true)
})
