/*
 * Runs the selection and clipboard composables without mounting a component: mouse events and
 * lists of ids go in, and the refs are read after a step. The steps of a test build on one
 * another, because the anchor, the focused position and the selected ids carry over between calls.
 */
import { expect, test } from 'vitest'
import type { FileManagerFile } from '../fileRecords'
import { useFileClipboard } from './useFileClipboard'
import { useFileSelection } from './useFileSelection'

const ids = [...'abcdefghijkl']
const click = (keys: MouseEventInit = {}) => new MouseEvent('click', keys)

test('clicks select one, more or a range', () => {
  const { handleClick, selectedIds, lastClickedId } = useFileSelection()
  // Shift finds no anchor yet, so the click falls back to selecting c alone, which makes c the
  // anchor for e.
  handleClick('c', click({ shiftKey: true }), ids)
  expect(selectedIds.value).toEqual(['c'])
  handleClick('e', click({ shiftKey: true }), ids)
  expect(selectedIds.value).toEqual(['c', 'd', 'e'])
  // The toggle takes d out and still makes it the anchor, so the next range runs between d and b
  // and drops e.
  handleClick('d', click({ ctrlKey: true }), ids)
  expect([selectedIds.value, lastClickedId.value]).toEqual([['c', 'e'], 'd'])
  handleClick('b', click({ shiftKey: true }), ids)
  expect(selectedIds.value).toEqual(['b', 'c', 'd'])
})

test('keys move through the items and stop at the ends', () => {
  const { moveFocus, selectedIds, selectSingle, focusedIndex } = useFileSelection()
  moveFocus(-1, ids, false)
  expect(selectedIds.value).toEqual(['l'])
  selectSingle('j')
  // selectSingle leaves the focused position alone, so it is set by hand; 9 + 6 = 15 is then
  // clamped to 11, the place of l.
  focusedIndex.value = 9
  moveFocus(6, ids, false)
  expect(selectedIds.value).toEqual(['l'])
  moveFocus(-1, ids, true)
  moveFocus(-1, ids, true)
  expect(selectedIds.value).toEqual(['j', 'k', 'l'])
})

test('the band selects every tile that it touches', () => {
  const { startDragSelect, updateDragSelect, endDragSelect, selectedIds, selectionBoxStyle } =
    useFileSelection()
  const tile = (left: number) => ({ left, top: 0, width: 50, height: 50 })
  const at = (clientX: number, clientY: number) => new MouseEvent('mousemove', { clientX, clientY })
  startDragSelect(at(60, 60), null, () => new Map([...'abc'].map((id, index) => [id, tile(index * 60)])))
  // The band spans 50 to 60 across: it touches the right edge of a and the left edge of b, while c
  // begins at 120.
  updateDragSelect(at(50, 10), null)
  expect(selectedIds.value).toEqual(['a', 'b'])
  expect(selectionBoxStyle.value).toMatchObject({ left: '50px', width: '10px', height: '50px' })
  // Only 4 pixels high, this band counts as thin and empties the selection.
  updateDragSelect(at(260, 56), null)
  expect(selectedIds.value).toEqual([])
  endDragSelect()
  expect(selectionBoxStyle.value).toBeUndefined()
})

test.each([
  { mode: 'cut' as const, path: [], allowed: false },
  { mode: 'cut' as const, path: ['A'], allowed: false },
  { mode: 'cut' as const, path: ['A', 'Inner'], allowed: false },
  { mode: 'cut' as const, path: ['AB'], allowed: true },
  { mode: 'copy' as const, path: ['A'], allowed: true },
])('what is $mode from the root may go into "$path": $allowed', ({ mode, path, allowed }) => {
  const clipboard = useFileClipboard()
  clipboard[mode]([{ id: 'f' } as FileManagerFile], ['A'], [])
  expect(clipboard.canPasteInto(path)).toBe(allowed)
  expect([...clipboard.getCutItemIds()]).toEqual(mode === 'cut' ? ['f', 'folder:A'] : [])
})
