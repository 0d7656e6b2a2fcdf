import type { Unsubscribe } from '../bridge/call'
import type { TovuShell } from '../bridge/tovuShell'
import type { MenuCommand } from '../bridge/windows'

/** The application menu as a page sees it: picks in the system's menu bar and the menu's shortcuts alike. */
export interface AppMenu {
  onCommand(fn: (command: MenuCommand) => void): Unsubscribe
  onSave(fn: () => void): Unsubscribe
}

export function createAppMenu(shell: TovuShell, view: Window = window): AppMenu {
  const commands = new Set<(command: MenuCommand) => void>()
  const saves = new Set<() => void>()
  const emitCommand = (command: MenuCommand) => commands.forEach(fn => fn(command))
  const emitSave = () => saves.forEach(fn => fn())

  shell.onMenuCommand(emitCommand)
  shell.onMenuSave(emitSave)

  const shortcuts: Record<string, () => void> = {
    n: () => void shell.newWindow(),
    s: emitSave,
    ',': () => emitCommand('account'),
  }
  const { userAgent } = view.navigator
  const isMac = userAgent.includes('Macintosh')
  // A Mac's menu bar quits by itself, and Windows has no such shortcut.
  if (userAgent.includes('Linux')) shortcuts.q = () => void shell.quit()
  view.addEventListener('keydown', event => {
    const withCommand = isMac ? event.metaKey : event.ctrlKey
    if (!withCommand || event.shiftKey || event.altKey) return
    const act = shortcuts[event.key.toLowerCase()]
    if (!act) return
    event.preventDefault()
    if (!event.repeat) act()
  })

  const adder =
    <Listener>(listeners: Set<Listener>) =>
    (fn: Listener) => {
      listeners.add(fn)
      return () => void listeners.delete(fn)
    }
  return { onCommand: adder(commands), onSave: adder(saves) }
}
