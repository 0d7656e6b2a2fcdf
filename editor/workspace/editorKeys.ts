import { nextTick } from 'vue'
import type { EditorContext } from './editorContext'

type Keys = Pick<EditorContext, 'comp' | 'playback' | 'showToast'> & {
  /** False while the editor is out of sight. */
  isVisible: () => boolean
  saveNow: () => void
}

const SECOND_MS = 1000

/** Answers the shortcuts of the open editor, for the page and for the windows of its panels. */
export function createEditorKeys({ comp, playback, showToast, isVisible, saveNow }: Keys) {
  function splitAtPlayhead(): void {
    const atMs = playback.playheadMs.value
    if (comp.splitSelectedAtPlayhead(atMs) === 0) comp.splitAtPlayhead(atMs)
  }

  async function restart(): Promise<void> {
    playback.pause()
    playback.seek(0)
    await nextTick()
    playback.play()
  }

  function copy(done: string): boolean {
    const count = comp.copySelection()
    if (count > 0) showToast(`${count === 1 ? 'Clip' : `${count} clips`} ${done}`)
    return count > 0
  }

  function cut(): boolean {
    const hasCopied = copy('cut')
    if (hasCopied) comp.removeSelectedClips()
    return hasCopied
  }

  function showMade(verb: string, { length }: string[]): true {
    if (length > 0) showToast(length === 1 ? verb : `${verb} ${length} clips`)
    return true
  }

  /** Answers whether the key is used up; otherwise the browser does with it what it always does. */
  function act(key: string, shift: boolean, withCommand: boolean): boolean {
    const stepMs = shift ? SECOND_MS : SECOND_MS / Math.max(1, comp.composition.fps)
    if (key === ' ') {
      if (shift) void restart()
      else playback.toggle()
      return true
    }
    if (key === 'home' || key === 'end') {
      playback.seek(key === 'home' ? 0 : comp.durationMs)
      return true // the panel that was clicked last would scroll too
    }
    if (key === 'backspace' || key === 'delete') comp.removeSelectedClips()
    else if (key === 'arrowleft') playback.nudge(-stepMs)
    else if (key === 'arrowright') playback.nudge(stepMs)
    else if (key === 's' && !withCommand) splitAtPlayhead()
    if (!withCommand) return false

    if (key === 'a') return true // it would mark every word on the page
    if (key === 'c') return copy('copied')
    if (key === 'x') return cut()
    if (key === 'v')
      return comp.hasClipboard() && showMade('Pasted', comp.pasteClips(playback.playheadMs.value))
    if (key === 'd') return showMade('Duplicated', comp.duplicateSelection())
    if (key !== 'z') return false
    if (shift) comp.redo()
    else comp.undo()
    return true
  }

  return function handleEditorKeydown(event: KeyboardEvent): void {
    if (!isVisible()) return
    const withCommand = event.metaKey || event.ctrlKey
    const key = event.key.toLowerCase()
    if (withCommand && !event.altKey && key === 's') {
      event.preventDefault()
      if (!event.repeat) saveNow()
      return
    }
    // The window refuses the browser's own answer to some commands, such as Ctrl+D; they are still ours.
    if ((event.defaultPrevented && !withCommand) || isTakenElsewhere(event)) return
    const isHeld = key === ' ' && event.repeat
    if (isHeld || act(key, event.shiftKey, withCommand)) event.preventDefault()
  }
}

/** Text fields, open menus and dialogs keep their keys to themselves. */
export function isTakenElsewhere({ target }: Event): boolean {
  const element = target as HTMLElement | null
  const page = element?.ownerDocument ?? document
  const dialog = '.v-dialog.v-overlay--active'
  if (document.querySelector(dialog) ?? page.querySelector(`${dialog}, dialog[open]`)) return true
  const keeper =
    'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="menu"], .v-menu'
  return Boolean(element?.closest?.(keeper))
}
