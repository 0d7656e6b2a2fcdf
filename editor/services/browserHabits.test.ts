import { expect, test } from 'vitest'
import { dropBrowserHabits } from './browserHabits'

test('a right click shows the browser’s menu on text alone, and stray files open nothing', () => {
  dropBrowserHabits(document)
  document.body.innerHTML = '<p>Saved <b>just now</b></p><label>Name <input></label>'
  const does = (selector: string, event: Event) => document.querySelector(selector)?.dispatchEvent(event)
  const rightClick = () => new MouseEvent('contextmenu', { bubbles: true, cancelable: true })
  expect([does('p', rightClick()), does('input', rightClick())]).toEqual([false, true])
  document.getSelection()?.selectAllChildren(document.querySelector('b') as Element)
  expect(does('p', rightClick())).toBe(true)

  const drop = (types: string[]) =>
    Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer: { types } })
  expect([does('p', drop(['Files'])), does('input', drop(['text/plain']))]).toEqual([false, true])
})
