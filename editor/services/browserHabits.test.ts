/*
 * Checks which browser defaults `dropBrowserHabits` cancels, by dispatching made-up events and
 * reading what `dispatchEvent` returns: false once a listener has prevented the default, true
 * otherwise. The listeners are put on the document once, so both tests share them, and replacing
 * the body's content leaves them in place.
 */
import { expect, test } from 'vitest'
import { dropBrowserHabits } from './browserHabits'

dropBrowserHabits(document)

test('a right click shows the browser’s menu on text alone, and stray files open nothing', () => {
  document.body.innerHTML = '<p>Saved <b>just now</b></p><label>Name <input></label><input type="range">'
  const does = (selector: string, event: Event) => document.querySelector(selector)?.dispatchEvent(event)
  const rightClick = () => new MouseEvent('contextmenu', { bubbles: true, cancelable: true })
  expect(['p', 'input', '[type=range]'].map(place => does(place, rightClick()))).toEqual([false, true, false])
  // The same paragraph that was refused above keeps its menu now, because some text is selected.
  document.getSelection()?.selectAllChildren(document.querySelector('b') as Element)
  expect(does('p', rightClick())).toBe(true)

  const drop = (types: string[]) =>
    Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer: { types } })
  expect([does('p', drop(['Files'])), does('input', drop(['text/plain']))]).toEqual([false, true])
})

test('keys open none of the browser’s own tools, and go on writing text', () => {
  const opens = (key: string, held: KeyboardEventInit = {}) =>
    document.dispatchEvent(new KeyboardEvent('keydown', { key, ...held, cancelable: true }))
  const ctrlKey = true
  const shiftKey = true
  // The capital F matches because the key is lowered before the lookup; F5 is refused by its name,
  // with or without Ctrl.
  const refused = [opens('p', { ctrlKey }), opens('F', { ctrlKey, shiftKey }), opens('F5', { ctrlKey })]
  expect([...refused, opens('Escape', { shiftKey })]).toEqual([false, false, false, false])
  const kept = [opens('p'), opens('F', { shiftKey }), opens('v', { ctrlKey }), opens('Escape')]
  expect(kept).toEqual([true, true, true, true])
})
