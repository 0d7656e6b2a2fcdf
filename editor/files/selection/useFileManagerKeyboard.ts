/*
 * Turns key presses on the window into calls of the given actions, while the component is mounted.
 * A press first passes checks on who should have it, then is looked up in one of three tables: for
 * the open quick look, for Ctrl or Cmd, or for a key alone. Keys without an entry are left to the
 * browser.
 */
import { onBeforeUnmount, onMounted } from 'vue'

interface FileManagerKeyActions {
  copy(): void
  cut(): void
  paste(): void
  selectAll(): void
  deleteSelected(): void
  rename(): void
  openSelected(): void
  clearSelection(): void
  moveFocus(step: number, extend: boolean): void
  /** Items side by side. */
  getGridColumns(): number
  quickLook(): void
  quickLookNext(step: number): void
  isQuickLookOpen(): boolean
  closeQuickLook(): void
  isTopmost(): boolean
  /** A dialog or menu above the browser has the keys, other than its own quick look. */
  isCovered(): boolean
}

/** The keys of a files browser, which act wherever in the window they are pressed. */
export function useFileManagerKeyboard(actions: FileManagerKeyActions, view: Window = window): void {
  const withCommand: Record<string, () => void> = {
    c: actions.copy,
    x: actions.cut,
    v: actions.paste,
    a: actions.selectAll,
  }
  const inQuickLook: Record<string, () => void> = {
    ' ': actions.closeQuickLook,
    Escape: actions.closeQuickLook,
    ArrowRight: () => actions.quickLookNext(1),
    ArrowDown: () => actions.quickLookNext(1),
    ArrowLeft: () => actions.quickLookNext(-1),
    ArrowUp: () => actions.quickLookNext(-1),
  }
  const alone: Record<string, (extend: boolean) => void> = {
    Delete: actions.deleteSelected,
    Backspace: actions.deleteSelected,
    F2: actions.rename,
    Enter: actions.openSelected,
    Escape: actions.clearSelection,
    ' ': actions.quickLook,
    ArrowRight: extend => actions.moveFocus(1, extend),
    ArrowLeft: extend => actions.moveFocus(-1, extend),
    // The columns are asked for at the press, so a resized grid still moves by one row: with 4
    // columns, down is a step of 4.
    ArrowDown: extend => actions.moveFocus(actions.getGridColumns(), extend),
    ArrowUp: extend => actions.moveFocus(-actions.getGridColumns(), extend),
  }

  function press(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, shiftKey } = event
    const focused = view.document.activeElement
    // Several browsers may listen to the same window; this lets a single one act, and respects a
    // key that another handler has already dealt with.
    if (event.defaultPrevented || !actions.isTopmost() || actions.isCovered()) return
    // Enter and space already press a focused button or link, so acting here too would do two
    // things at once.
    if (isWriting(focused) || (pressesButtons.has(key) && isButton(focused))) return
    const hasCommand = ctrlKey || metaKey
    // Selected text is what the user means to copy, so the browser's own copy goes ahead.
    if (hasCommand && (key === 'c' || key === 'x') && view.getSelection()?.toString()) return
    // An open quick look shuts out the other tables: Delete does nothing there. With Ctrl or Cmd,
    // a key missing from the first table falls back to its plain meaning.
    const act = actions.isQuickLookOpen()
      ? inQuickLook[key]
      : ((hasCommand ? withCommand[key] : undefined) ?? alone[key])
    if (!act) return
    event.preventDefault()
    // Shift matters to the arrow moves, which extend the selection with it; the other actions take
    // no argument.
    act(shiftKey)
  }

  onMounted(() => view.addEventListener('keydown', press))
  onBeforeUnmount(() => view.removeEventListener('keydown', press))
}

const pressesButtons = new Set(['Enter', ' '])

/** Players have keys of their own, like fields. */
const isWriting = (element: Element | null) =>
  !!element?.matches(
    'input, textarea, select, video, audio, [contenteditable]:not([contenteditable="false"])',
  )

const isButton = (element: Element | null) => !!element?.matches('button, a[href], summary, [role="tab"]')
