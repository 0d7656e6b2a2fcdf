/*
 * Checks that the dialog goes on showing its last open title after it closes, although the title
 * it is given changes in the same step.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import HostDialog from './HostDialog.vue'

test('a question keeps its words while it fades out', async () => {
  // The stub renders its slot whether open or not, so the text can still be read after closing.
  const stubs = { VDialog: { template: '<div><slot /></div>' }, VIcon: true }
  const dialog = mount(HostDialog, {
    props: { open: true, title: 'Taken over by Laptop', width: 400 },
    global: { stubs },
  })
  await dialog.setProps({ title: 'Taken over by Phone' })
  expect(dialog.text()).toBe('Taken over by Phone')
  await dialog.setProps({ open: false, title: 'Taken over by undefined' })
  expect(dialog.text()).toBe('Taken over by Phone')
  await dialog.setProps({ open: true, title: 'Taken over by Tablet' })
  expect(dialog.text()).toBe('Taken over by Tablet')
})
