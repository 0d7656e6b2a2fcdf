/*
 * Mounts the code input the way a view binds it, then types, pastes and deletes in its boxes and
 * checks three things: what the boxes show, which one has the focus, and what was emitted. Because
 * codeInput feeds each emitted code back as the bound value, the tests also cover how the
 * component reacts to its own echo.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import AuthCodeInput from './AuthCodeInput.vue'

type Props = InstanceType<typeof AuthCodeInput>['$props']

/** As a view holds it: the emitted value comes back as the bound one. */
function codeInput(props: Props = {}) {
  // The listener uses wrapper before the assignment is done, which holds as long as nothing is
  // emitted during the mount. Attaching to the body is what lets a box take the focus.
  const wrapper = mount(AuthCodeInput, {
    attachTo: document.body,
    props: { ...props, 'onUpdate:modelValue': (code: string) => wrapper.setProps({ modelValue: code }) },
  })
  const boxes = () => wrapper.findAll('input').map(input => input.element.value)
  const at = (index: number) => wrapper.findAll('input')[index] ?? expect.fail(`No box ${index}`)
  return {
    wrapper,
    boxes,
    at,
    type: (index: number, text: string) => at(index).setValue(text),
    async paste(index: number, text: string) {
      const clipboardData = { getData: () => text }
      await at(index).trigger('paste', { clipboardData })
    },
    // Gives -1 when the focus is in none of the boxes.
    focused: () => wrapper.findAll('input').findIndex(input => input.element === document.activeElement),
    emitted: (name: string) => wrapper.emitted(name)?.map(([code]) => code) ?? [],
  }
}

test.each([
  { length: 0, boxes: 1 },
  { length: 6.7, boxes: 6 },
  { length: 12, boxes: 8 },
])('length $length gives $boxes boxes', ({ length, boxes }) => {
  expect(codeInput({ length }).boxes()).toHaveLength(boxes)
})

test('typing fills the boxes in turn, and only with what the mode takes', async () => {
  const digits = codeInput()
  await digits.type(0, 'a')
  expect([digits.boxes()[0], digits.focused()]).toEqual(['', 0])
  await digits.type(0, '7')
  expect([digits.boxes()[0], digits.focused()]).toEqual(['7', 1])

  const letters = codeInput({ mode: 'alphanumeric', length: 3 })
  // Entered at box 1 of 3, 'a' and 'b' land in boxes 1 and 2 as capitals, and the 9 finds no box
  // left. Box 0 is still empty, so 'complete' waits for the 'x'.
  await letters.type(1, 'ab9')
  expect([letters.boxes(), letters.focused()]).toEqual([['', 'A', 'B'], 2])
  expect(letters.emitted('complete')).toEqual([])
  await letters.type(0, 'x')
  expect(letters.emitted('complete')).toEqual(['XAB'])
})

test('a pasted code fills from the first box, wherever it is pasted', async () => {
  const input = codeInput()
  await input.paste(4, '12 34-56')
  expect([input.boxes().join(''), input.focused()]).toEqual(['123456', 5])
  expect(input.emitted('complete')).toEqual(['123456'])
  // A shorter paste replaces the whole code: the old 4, 5 and 6 go, and the focus moves to box 3,
  // the first empty one.
  await input.paste(0, '789')
  expect([input.boxes(), input.focused()]).toEqual([['7', '8', '9', '', '', ''], 3])
  await input.paste(0, 'no digits')
  expect(input.emitted('update:modelValue')).toEqual(['123456', '789'])
})

test('a gap stays where it is until the code changes from outside', async () => {
  const input = codeInput({ modelValue: '123' })
  await input.at(1).trigger('keydown', { key: 'Backspace' })
  // The code is emitted without the gap and comes straight back as the bound '13'. That echo must
  // not close the boxes up to 1, 3.
  expect(input.emitted('update:modelValue')).toEqual(['13'])
  expect(input.boxes()).toEqual(['1', '', '3', '', '', ''])
  await input.at(1).trigger('keydown', { key: 'Backspace' }) // the box is empty: the one before goes
  expect([input.boxes()[0], input.focused()]).toEqual(['', 0])
  await input.wrapper.setProps({ modelValue: '98' })
  expect(input.boxes()).toEqual(['9', '8', '', '', '', ''])
})

test('a refused code is cleared while the request still runs, and can be typed anew after it', async () => {
  const input = codeInput({ modelValue: '123456', disabled: true })
  input.wrapper.vm.clear()
  await nextTick()
  // A disabled box can't hold the focus, so it is given once the request ends.
  expect([input.boxes().join(''), input.focused()]).toEqual(['', -1])
  await input.wrapper.setProps({ disabled: false })
  expect(input.focused()).toBe(0)
})
