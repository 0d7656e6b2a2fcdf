/*
 * Drives the colour panel in a real browser and checks what arrives in the store: a measured
 * correction, a ready-made look and a look made from words. Each test opens the panel on a single
 * picture clip, M1, and reads the clip back from the store, because results may arrive after the
 * click or after the panel has closed. The last test also replaces the editor shell and `fetch`,
 * and puts both back at its end.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { clipOf, compWith } from '../../model/testing/sampleComp'
import { installEditorShell } from '../../services/editorShell'
import { awaitedResults, settleResult } from '../../services/project/awaitedResults'
import { openPanel, type TestPanel } from '../testing/openPanel'
import EditorColorPanel from './EditorColorPanel.vue'

let panel: TestPanel | undefined
afterEach(() => panel?.close())

/**
 * One flat colour as a data address, so that a test decides exactly what is measured and needs no
 * image file.
 */
function picture(color: string): string {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 64
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  context.fillStyle = color
  context.fillRect(0, 0, 64, 64)
  return canvas.toDataURL()
}

async function openColours(srcUrl: string) {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 4000, srcUrl, mimeType: 'image/png' }])
  panel = await openPanel(EditorColorPanel, comp, { props: { clip: clipOf(comp, 'M1') } })
  return comp
}

test('Fix colour takes a cast away in one step', async () => {
  // Red at 190 against blue at 70 is a warm cast, so the correction has to push the temperature
  // below zero.
  const comp = await openColours(picture('rgb(190,120,70)'))
  const depth = comp.historyDepth
  await userEvent.click(page.getByText('Fix colour'))
  await expect.poll(() => clipOf(comp, 'M1').color?.temperature).toBeLessThan(-0.3)
  // However many values the correction writes, a single undo must take them all back.
  expect(comp.historyDepth).toBe(depth + 1)
  const note = page.getByText('Colour cast neutralised')
  await expect.element(note).toBeVisible()
  comp.undo()
  await expect.element(note).not.toBeInTheDocument()
})

test('colours that were measured reach their clip when another one is selected meanwhile', async () => {
  const comp = await openColours(picture('rgb(190,120,70)'))
  await userEvent.click(page.getByText('Fix colour'))
  // The measuring is still under way here, so its result has to reach the clip through the store,
  // without the panel.
  panel?.close() // as when a title is selected
  await expect.poll(() => clipOf(comp, 'M1').color?.temperature).toBeLessThan(-0.3)
})

test('a picture that can’t be read is named and changes nothing', async () => {
  const comp = await openColours('data:image/png;base64,AAAA')
  await userEvent.click(page.getByText('Fix colour'))
  await expect.element(page.getByText('Couldn’t read a frame from this clip.')).toBeVisible()
  expect(clipOf(comp, 'M1').color).toBeUndefined()
})

test('a look is turned down with Amount, and undone apart from it', async () => {
  const comp = await openColours(picture('gray'))
  const contrast = () => clipOf(comp, 'M1').color?.contrast
  await userEvent.click(page.getByTestId('look-blockbuster'))
  // The look at its full amount; 50 percent of 0.24 gives the 0.12 below.
  expect(contrast()).toBe(0.24)
  await userEvent.click(page.getByTestId('look-amount-number'))
  await userEvent.keyboard('50{Enter}')
  expect(contrast()).toBeCloseTo(0.12)
  // The first undo takes back only the amount, the second the look itself.
  comp.undo()
  expect(contrast()).toBe(0.24)
  comp.undo()
  expect(contrast()).toBeUndefined()
})

test('a look in words is kept for its clip; a refusal changes nothing', async () => {
  installEditorShell({ platform: 'desktop', connection: { apiBase: '/api', orgId: 'org' }, capabilities: {} })
  let answer = Response.json({ error: 'Busy' }, { status: 503 })
  // `answer` is read at each call, so assigning a new one changes what the next request gets. The
  // question about missing services has its own empty reply and doesn't use up the answer, whose
  // body can be read only once.
  const fetched = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async url => (String(url).endsWith('/missing-services') ? Response.json({}) : answer))
  await openColours(picture('gray'))
  await userEvent.click(page.getByTestId('look-describe'))
  await userEvent.type(page.getByTestId('look-description'), 'warm film{Enter}')
  await expect.element(page.getByText('Couldn’t build that look — try different words. Busy')).toBeVisible()
  // A refused request must not stay behind as a result that is still awaited.
  expect(awaitedResults().value).toEqual([])

  const look = {
    color: { temperature: 0.4 },
    effects: [{ type: 'grain', amount: 0.3 }],
    note: 'Warm and grainy.',
  }
  answer = Response.json({ data: look })
  // Enter alone sends the request again, which relies on the description still standing in the
  // field after the refusal.
  await userEvent.type(page.getByTestId('look-description'), '{Enter}')
  await expect.element(page.getByText('Warm and grainy.')).toBeVisible()
  const [result] = awaitedResults().value
  expect(result).toMatchObject({ clipId: 'M1', kind: 'look', made: look })
  // Awaited results are shared beyond this panel, so this one is settled before the test ends.
  settleResult(result?.id ?? '')
  fetched.mockRestore()
  installEditorShell(null)
})
