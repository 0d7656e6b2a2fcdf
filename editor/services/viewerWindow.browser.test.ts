/*
 * Checks that a picture opens in a window under its own name without running the script inside it,
 * and that HTML is refused before a window opens.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { showInWindow } from './viewerWindow'

const opened = vi.spyOn(window, 'open')
afterEach(() => {
  // The spy lets real windows open, so they must be closed before mockClear drops the results that
  // hold them.
  for (const { value } of opened.mock.results) (value as Window | null)?.close()
  opened.mockClear()
})

test('a picture is shown in a window that says its name', async () => {
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><script>opener.ran = 1</script></svg>'
  expect(showInWindow(new Blob([drawing], { type: 'image/svg+xml' }), 'Plan.svg')).toBe(true)
  const view = opened.mock.results[0]?.value as Window
  expect(view.document.title).toBe('Plan.svg')
  await vi.waitFor(() => expect(view.document.querySelector('img')?.naturalWidth).toBe(40))
  expect(window).not.toHaveProperty('ran')
})

test('a document that could run scripts is refused', () => {
  expect(showInWindow(new Blob(['<b>'], { type: 'text/html' }), 'page.html')).toBe(false)
  expect(opened).not.toHaveBeenCalled()
})
