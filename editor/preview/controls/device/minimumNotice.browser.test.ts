/*
 * Mounts the notice three times in one browser page, with a Map behind the shell's storage so that
 * the test can set, clear and read the opt-out itself. The machine it reports has 4 GB of memory,
 * less than the 8 that the notice recommends. Each run is unmounted before the next begins,
 * because notice() searches the whole document.
 */
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createInterface } from '../../../../page/vuetify'
import { createEditorShell } from '../../../services/editorShell'
import MinimumNotice from './MinimumNotice.vue'

const notice = () => document.querySelector('[data-testid="ave-minreq"]')

function openEditor(stored: Map<string, string>) {
  const shell = createEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: {},
    storage: { get: key => stored.get(key) ?? null, set: (key, value) => void stored.set(key, value) },
    systemResources: () =>
      Promise.resolve({ totalMemBytes: 4 * 2 ** 30, freeMemBytes: 2 ** 30, cpuCount: 4 }),
  })
  const root = document.createElement('div')
  document.body.append(root)
  const app = createApp(MinimumNotice).use(createInterface()).use(shell)
  app.mount(root)
  return () => app.unmount()
}

test('a weak machine is named once, and never again if so wished', async () => {
  const stored = new Map([['tovu-mallo-minreq-optout', '1']])
  const close = openEditor(stored)
  // An absence can't be waited for, so the notice gets a fixed 100 ms in which it could appear.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(notice()).toBeNull()
  close()

  stored.clear()
  const closeNext = openEditor(stored)
  await vi.waitFor(() => expect(notice()?.textContent).toContain('4 GB memory (recommended: 8+)'))
  document
    .querySelector<HTMLElement>(
      '[data-testid="ave-minreq-optout"] input, input[data-testid="ave-minreq-optout"]',
    )
    ?.click()
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(stored.get('tovu-mallo-minreq-optout')).toBe('1'))
  closeNext()

  // The opt-out is gone again, so only the earlier showing can keep the notice away now.
  stored.clear()
  const closeLast = openEditor(stored)
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(notice()).toBeNull()
  closeLast()
})
