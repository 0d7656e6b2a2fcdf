/*
 * Presses keys on real DOM elements and checks what the shortcuts do to a project of two clips of
 * 4000 ms each. `openWithClips` builds a fresh editor for every test and hands out `type`, whose
 * answer tells whether the browser's own action was prevented.
 */
import { expect, test } from 'vitest'
import { createEditorKeys } from './editorKeys'
import { editorWith, video } from './testing/openEditor'

function openWithClips() {
  const { editor, comp, toasts } = editorWith()
  comp.init([video('one', 4000), video('two', 4000)])
  comp.clearSelection()
  // Read anew at each key press, so a test can hide the editor halfway through.
  const seen = { isVisible: true, saves: 0 }
  const press = createEditorKeys({
    ...editor,
    isVisible: () => seen.isVisible,
    saveNow: () => void seen.saves++,
  })

  /** "Ctrl+Shift+z" on an element; answers whether the browser was kept from acting. */
  function type(keys: string, target: HTMLElement = document.body): boolean {
    const parts = keys.split('+')
    // The body can't be appended to itself, so an empty text goes in instead.
    document.body.append(target === document.body ? '' : target)
    const event = new KeyboardEvent('keydown', {
      key: parts.at(-1) === 'Space' ? ' ' : parts.at(-1),
      ctrlKey: parts.includes('Ctrl'),
      shiftKey: parts.includes('Shift'),
      bubbles: true,
      cancelable: true,
    })
    // The handler sits on the target for this one event only; left in place, it would answer the
    // next key on the body twice.
    target.addEventListener('keydown', press, { once: true })
    target.dispatchEvent(event)
    return event.defaultPrevented
  }
  return { comp, playback: editor.playback, toasts, seen, type }
}

test('clips are cut, copied, pasted, duplicated and taken back', () => {
  const { comp, playback, toasts, type } = openWithClips()
  const count = () => comp.composition.clips.length
  expect(type('Ctrl+c')).toBe(false) // nothing is selected: the browser's own copy
  playback.seek(1000)
  // Nothing is selected, so the clip under the playhead is split, making three. A plain letter
  // isn't kept from the browser, hence false.
  expect(type('s')).toBe(false)
  expect(count()).toBe(3)
  expect(type('Ctrl+c')).toBe(true)
  type('Ctrl+v')
  // The capital letter shows that keys are compared in lower case.
  type('Ctrl+D')
  expect(count()).toBe(5)
  type('Ctrl+x')
  expect(count()).toBe(4)
  // The first undo brings the cut clip back (5), the second takes the duplicate away (4); the redo
  // below returns it (5).
  type('Ctrl+z')
  type('Ctrl+z')
  expect(count()).toBe(4)
  type('Ctrl+Shift+Z')
  expect(count()).toBe(5)
  expect(toasts).toEqual(['Clip copied', 'Pasted', 'Duplicated', 'Clip cut'])
})

test('a selected clip that is too short to cut is not swapped for another', () => {
  const { comp, playback, type } = openWithClips()
  comp.selectedClipId = comp.composition.clips[0]?.id ?? null
  // A cut here would leave a piece of 50 ms. At 6000 ms the playhead is over the second clip,
  // which isn't selected. Neither press may raise the count.
  playback.seek(50)
  type('s')
  playback.seek(6000)
  type('s')
  expect(comp.composition.clips).toHaveLength(2)
})

test('the playhead steps by frames and seconds, within the project', () => {
  const { playback, type } = openWithClips()
  type('ArrowRight')
  expect(playback.playheadMs.value).toBeCloseTo(1000 / 30)
  // One second further would be 8500 ms, past the end, so the step stops at 8000.
  playback.seek(7500)
  type('Shift+ArrowRight')
  expect(playback.playheadMs.value).toBe(8000)
  expect(type('Home')).toBe(true)
  expect(playback.playheadMs.value).toBe(0)
  expect(type('End')).toBe(true)
  expect(playback.playheadMs.value).toBe(8000)
  // Space on a focused button must start playback and not press the button.
  expect(type('Space', document.createElement('button'))).toBe(true)
  expect(playback.playing.value).toBe(true)
})

test('text fields, dialogs and other screens keep their keys; saving works in fields', () => {
  const { comp, seen, type } = openWithClips()
  // Both clips are selected, so any Delete that got through would show in the final count.
  comp.setSelection(comp.composition.clips.map(({ id }) => id))
  type('Delete', document.createElement('input'))
  expect(type('Ctrl+s', document.createElement('textarea'))).toBe(true)
  expect(seen.saves).toBe(1)

  const dialog = document.createElement('div')
  dialog.className = 'v-dialog v-overlay--active'
  document.body.append(dialog)
  type('Delete')
  dialog.remove()
  // Out of sight, even saving is left to the browser, so the count of saves stays at 1.
  seen.isVisible = false
  type('Delete')
  expect(type('Ctrl+s')).toBe(false)
  expect([comp.composition.clips.length, seen.saves]).toEqual([2, 1])
})
