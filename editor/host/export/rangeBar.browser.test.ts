/*
 * Mounts the range bar in a real browser page and drives it with pointer events, to check the
 * ranges and seeks that it reports. `openBar` keeps the range in a ref that the bar's updates
 * write to, so each drag in a test starts from the result of the one before. It also replaces
 * `close`, which the hook calls after each test to take the bar off the page.
 */
import { createApp, h, ref } from 'vue'
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import EditorExportRangeBar from './EditorExportRangeBar.vue'
import type { TimeRange } from './rangeBar'

let close = () => {}
afterEach(() => close())

/** A bar of 1000 pixels for ten seconds, so that a pixel is 10 ms. */
async function openBar(playheadMs: number, blocks: { startMs: number; durationMs: number }[] = []) {
  await page.viewport(1100, 300)
  const range = ref<TimeRange>({ fromMs: 0, toMs: 10_000 })
  const seeks: number[] = []
  const root = document.createElement('div')
  root.style.cssText = 'position:fixed;left:0;top:20px;width:1000px'
  document.body.append(root)
  const app = createApp({
    render: () =>
      h(EditorExportRangeBar, {
        durationMs: 10_000,
        blocks,
        ...range.value,
        playheadMs,
        'onUpdate:range': (next: TimeRange) => (range.value = next),
        onSeek: (atMs: number) => seeks.push(Math.round(atMs)),
      }),
  })
  app.mount(root)
  close = () => {
    app.unmount()
    root.remove()
  }
  const { top } = root.getBoundingClientRect()
  return {
    range,
    seeks,
    /** As the pointer would: whatever lies on top there is pressed. */
    async drag(...path: number[]) {
      for (const [index, clientX] of path.entries()) {
        const at = { clientX, clientY: top + 17, bubbles: true }
        // Only the press looks for an element; the moves go to the window, so the path may leave
        // the element that was pressed.
        const target = index === 0 ? document.elementFromPoint(at.clientX, at.clientY) : window
        target?.dispatchEvent(new PointerEvent(index === 0 ? 'pointerdown' : 'pointermove', at))
        // Gives the bar a frame to render the new range before the next event reaches it.
        await new Promise(requestAnimationFrame)
      }
      window.dispatchEvent(new PointerEvent('pointerup', { clientX: path.at(-1), bubbles: true }))
      await new Promise(requestAnimationFrame)
    },
  }
}

test('the handles, the selection and the free bar each drag what they should', async () => {
  const { range, seeks, drag } = await openBar(0)
  await drag(3, 100, 200) // the playhead lies there too
  expect(range.value).toEqual({ fromMs: 2000, toMs: 10_000 })
  await drag(997, 600)
  expect(range.value).toEqual({ fromMs: 2000, toMs: 6000 })
  // 100 pixels to the right move both ends by 1000 ms; the span stays 4000 ms.
  await drag(400, 402, 500)
  expect(range.value).toEqual({ fromMs: 3000, toMs: 7000 })
  expect(seeks).toEqual([])
  await drag(400, 402) // too short for a drag
  expect(seeks).toEqual([4020])
  // Pixel 900 lies outside the selection, so a new one is drawn, and its ends come out in order
  // although the drag went left.
  await drag(900, 800)
  expect(range.value).toEqual({ fromMs: 8000, toMs: 9000 })
  await drag(100)
  expect(range.value).toEqual({ fromMs: 8000, toMs: 9000 })
})

test('where a song outlasts the pictures, one click ends the film with them', async () => {
  const { range } = await openBar(0, [{ startMs: 0, durationMs: 4000 }])
  await page.getByRole('button', { name: 'End there' }).click()
  expect(range.value).toEqual({ fromMs: 0, toMs: 4000 })
  await page.getByRole('button', { name: 'Everything' }).click()
  expect(range.value).toEqual({ fromMs: 0, toMs: 10_000 })
})
