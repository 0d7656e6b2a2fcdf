/*
 * Sends paste events through real elements to the handler and reads two results: whether the event
 * was used up, and which names reached `importFiles`.
 */
import { expect, test } from 'vitest'
import { createPasteHandler } from './pastedFiles'

test('pasted files are taken in, except where text is being written or the editor is out of sight', () => {
  const taken: string[] = []
  let isVisible = true
  const handlePaste = createPasteHandler({
    isVisible: () => isVisible,
    importFiles: files => taken.push(...files.map(({ name }) => name)),
  })
  function paste(target: HTMLElement, ...names: string[]): boolean {
    const files = names.map(name => new File(['bytes'], name))
    // The handler needs only `clipboardData.files`, so a plain event carrying that is enough. It
    // must be cancelable, or `defaultPrevented` would stay false.
    const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), {
      clipboardData: { files },
    })
    document.body.append(target)
    target.addEventListener('paste', press => handlePaste(press as ClipboardEvent), { once: true })
    target.dispatchEvent(event)
    return event.defaultPrevented
  }

  expect(paste(document.createElement('div'), 'shot.png', 'film.mp4')).toBe(true)
  expect(paste(document.createElement('div'))).toBe(false) // only text
  expect(paste(document.createElement('input'), 'into-a-field.png')).toBe(false)
  isVisible = false
  expect(paste(document.createElement('div'), 'unseen.png')).toBe(false)
  // The field's and the unseen paste left nothing behind.
  expect(taken).toEqual(['shot.png', 'film.mp4'])
})
