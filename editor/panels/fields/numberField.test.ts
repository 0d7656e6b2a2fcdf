/*
 * Mounts a number field with the animation frame held back, types into it, and checks that a late
 * frame leaves the caret alone.
 */
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import NumberField from './NumberField.vue'

test('what is typed before the next frame replaces the number, and stays when the frame comes', async () => {
  const frames: FrameRequestCallback[] = []
  // The callbacks are kept, not run; push returns the new length, which serves as a non-zero
  // handle.
  vi.spyOn(window, 'requestAnimationFrame').mockImplementation(frame => frames.push(frame))
  const written = vi.fn()
  const root = document.body.appendChild(document.createElement('div'))
  const format = { factor: 100, unit: '%' }
  const app = createApp(() =>
    h(NumberField, { label: 'Zoom', modelValue: 1, step: 0.1, format, 'onUpdate:modelValue': written }),
  )
  app.mount(root)
  const field = root.querySelector('input')
  if (!field) throw new Error('no field')
  const selected = () => field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)

  field.focus()
  await nextTick()
  await nextTick()
  // A value of 1 times the factor 100 reads 100, and it is selected although no held frame has
  // run.
  expect(selected()).toBe('100')

  field.value = '4'
  field.dispatchEvent(new Event('input'))
  field.setSelectionRange(1, 1)
  frames.forEach(frame => frame(0))
  expect(selected()).toBe('') // the next digit would take the place of the first
  field.blur()
  // Leaving the field turns the typed 4 back into a value: 4 / 100 = 0.04.
  expect(written).toHaveBeenCalledWith(0.04)
  app.unmount()
  vi.restoreAllMocks()
})
