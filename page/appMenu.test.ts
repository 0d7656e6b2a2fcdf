import { expect, test, vi } from 'vitest'
import type { TovuShell } from '../bridge/tovuShell'
import { createAppMenu } from './appMenu'

function press(userAgent: string, key: string, modifiers: KeyboardEventInit) {
  // The menu needs no more of a window than its user agent and its key events.
  const view = Object.assign(new EventTarget(), { navigator: { userAgent } }) as unknown as Window
  const done: string[] = []
  const shell = {
    onMenuCommand: vi.fn(),
    onMenuSave: vi.fn(),
    newWindow: async () => void done.push('new window'),
    quit: async () => void done.push('quit'),
  }
  const menu = createAppMenu(shell as unknown as TovuShell, view)
  // The listeners have to be there before the key is pressed. Events are delivered at once, so the
  // list is complete when `press` returns.
  menu.onSave(() => done.push('save'))
  menu.onCommand(command => done.push(command))
  view.dispatchEvent(new KeyboardEvent('keydown', { key, ...modifiers }))
  return done
}

test.each([
  ['Linux', 'n', { ctrlKey: true }, ['new window']],
  ['Linux', 's', { ctrlKey: true }, ['save']],
  ['Linux', ',', { ctrlKey: true }, ['account']],
  ['Linux', 'q', { ctrlKey: true }, ['quit']],
  ['Linux', 'q', {}, []],
  ['Linux', 'q', { ctrlKey: true, shiftKey: true }, []],
  ['Windows', 'q', { ctrlKey: true }, []],
  ['Macintosh', 'q', { metaKey: true }, []],
  ['Macintosh', 's', { metaKey: true }, ['save']],
])('on %s, "%s" with %o does %o', (system, key, modifiers, expected) => {
  expect(press(system, key, modifiers)).toEqual(expected)
})
