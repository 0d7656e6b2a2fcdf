/*
 * Mounts a component for a test against a local server whose answers the test supplies. The server
 * starts first because the page needs its address, and the component is imported only once the
 * page is open. The result adds helpers that find text and buttons in the whole document, since
 * Vuetify renders dialogs outside the mounted element.
 */
import { mount } from '@vue/test-utils'
import { onTestFinished, vi } from 'vitest'
import type { Component } from 'vue'
import type { EditorShell } from '../../services/editorShell'
import { startApiServer, type SeenRequest, type TestAnswer } from '../../services/testing/apiServer'
import { openEditorPage } from '../../services/testing/editorPage'

const headers = {
  'access-control-allow-origin': 'http://app.localhost',
  'access-control-allow-headers': '*',
  'access-control-allow-methods': '*',
  'access-control-expose-headers': '*',
}

/** A settings component in a page of its own, on a server that answers as the test wants. */
export async function openDialog(
  load: () => Promise<{ default: Component }>,
  answer: (request: SeenRequest) => TestAnswer,
  { props = {}, shell = {} }: { props?: Record<string, unknown>; shell?: Partial<EditorShell> } = {},
) {
  vi.stubGlobal('visualViewport', new EventTarget()) // missing in the test's page; dialogs watch it
  const api = await startApiServer(request => {
    // Preflight requests are answered here, so a test's `answer` never sees them.
    if (request.method === 'OPTIONS') return { headers }
    const given = answer(request)
    // Headers given by the test win over the shared ones.
    return { ...given, headers: { ...headers, ...given.headers } }
  })
  // `connection` comes last and replaces one given in `shell`.
  const page = await openEditorPage({ ...shell, connection: { apiBase: api.apiBase, orgId: 'w1' } })
  const [{ default: component }, { createVuetify }] = await Promise.all([load(), import('vuetify')])
  const wrapper = mount(component, {
    attachTo: document.body,
    props,
    global: { plugins: [createVuetify()] },
  })
  onTestFinished(() => wrapper.unmount())

  const button = (name: string) =>
    [...document.querySelectorAll('button')].find(
      element => element.textContent?.trim() === name || element.getAttribute('aria-label') === name,
    )
  return {
    ...page,
    api,
    wrapper,
    button,
    text: () => document.body.textContent?.replace(/\s+/g, ' ') ?? '',
    // Waits for the button to appear, but not for what the click sets off.
    async press(name: string) {
      await vi.waitFor(() => {
        if (!button(name)) throw new Error(`No button "${name}"`)
      })
      button(name)?.click()
    },
  }
}
