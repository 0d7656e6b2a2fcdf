/*
 * Blocks edits while the session's readOnly is set, but lets playback, scrubbing and zooming
 * through. Pointer and drag events reach it through the returned capture listeners, which the
 * caller binds to an element, while keys are caught on the window for as long as the calling scope
 * lives. Both paths end in the same refusal, and readOnly is read at each event, so the guard
 * follows it without being set up again.
 */
import { onScopeDispose } from 'vue'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { Notify } from '../../workspace/editorToast'

/** What plays, scrubs and zooms. */
const lookingAround = [
  '[data-testid="epv-play"]',
  '[data-testid^="epv-zoom"]',
  '[data-testid="etl-ruler"]',
  '[data-testid="etl-zoom"]',
  '[data-testid="etl-fit"]',
  '.etl-playhead',
].join()
const lookingKeys = /^( |Arrow(Left|Right)|Tab|Escape|F\d+)$/
const edits = ['pointerdown', 'mousedown', 'click', 'dblclick', 'contextmenu', 'dragstart', 'drop']

/**
 * Keeps every edit from an editor that only shows one side of a comparison. Answers the listeners for the element
 * around it.
 */
export function useReadOnlyGuard(notify: Notify) {
  const { readOnly } = useEditorSession()

  function refuse(event: Event): void {
    event.preventDefault()
    event.stopPropagation()
    // One press arrives as pointerdown, mousedown and click; speaking up at the first alone gives
    // one message instead of three.
    if (event.type !== 'pointerdown' && event.type !== 'keydown') return
    notify('This copy is read-only while you compare', 'info')
  }

  function guard(event: Event): void {
    const target = elementOf(event)
    // Matches the scroll element itself and not its descendants, so a press on something inside it
    // is still refused.
    const isScrollBar = target?.matches('.etl-scroll')
    if (readOnly.value && !isScrollBar && !target?.closest(lookingAround)) refuse(event)
  }

  function guardKeys(event: KeyboardEvent): void {
    const isInDialog = elementOf(event)?.closest('.v-overlay, [data-testid="veh-compare-bar"]')
    const isCommandAlone = /^(Control|Meta|Shift|Alt)$/.test(event.key)
    if (readOnly.value && !isInDialog && !isCommandAlone && !lookingKeys.test(event.key)) refuse(event)
  }
  // Capturing on the window comes before handlers further down the tree, so a refused key never
  // gets to them.
  window.addEventListener('keydown', guardKeys, true)
  onScopeDispose(() => window.removeEventListener('keydown', guardKeys, true))

  // "pointerdown" becomes "onPointerdownCapture", which Vue binds as a capturing pointerdown
  // listener.
  const capturing = (type: string) => `on${type[0]?.toUpperCase()}${type.slice(1)}Capture`
  return Object.fromEntries(edits.map(type => [capturing(type), guard]))
}

/** Drags of selected text begin on the text itself. */
const elementOf = ({ target }: Event): Element | null =>
  target instanceof Element ? target : target instanceof Node ? target.parentElement : null
