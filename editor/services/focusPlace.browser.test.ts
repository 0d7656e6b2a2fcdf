/*
 * Opens one dialog from another with the keyboard in a real browser, closes both with Escape, and
 * checks that the focus goes back one layer at a time. A further button stands first on the page,
 * so a focus that merely began again at the top would be noticed.
 */
import 'vuetify/styles'
import { createApp, h, ref } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { VDialog } from 'vuetify/components'
import { createInterface } from '../../page/vuetify'
import { keepFocusPlace } from './focusPlace'

test('closed dialogs give the focus back, each to what was below it', async () => {
  const isExportOpen = ref(false)
  const isQuestionOpen = ref(false)
  const opener = (label: string, isOpen: typeof isExportOpen) =>
    h('button', { onClick: () => (isOpen.value = true) }, label)
  const dialog = (isOpen: typeof isExportOpen, content: () => unknown) =>
    h(VDialog, { modelValue: isOpen.value, 'onUpdate:modelValue': open => (isOpen.value = open) }, content)
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => [
    h('button', 'First on the page'),
    opener('Export', isExportOpen),
    dialog(isExportOpen, () => [h('button', 'Pause'), opener('Abort', isQuestionOpen)]),
    dialog(isQuestionOpen, () => h('button', 'Keep going')),
  ])
  app.use(createInterface()).mount(root)
  onTestFinished(() => {
    app.unmount()
    root.remove()
  })
  // Must be in place before the first button is focused, since the places are learnt from focus
  // events.
  keepFocusPlace(document)

  const focused = () => document.activeElement?.textContent
  // Waits until the focus has left the button, which shows that the dialog has taken it.
  const openFrom = async (label: string) => {
    const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)
    button?.focus()
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(focused()).not.toBe(label))
  }
  await openFrom('Export')
  await openFrom('Abort')
  await userEvent.keyboard('{Escape}')
  // The focus returns in a timeout after the dialog has lost it, so the check has to wait.
  await vi.waitFor(() => expect(focused()).toBe('Abort'))
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(focused()).toBe('Export'))
})
