/*
 * Changes properties in the inspector by hand and measures whether picture or sound follows,
 * whether one undo takes the change back, and whether all is kept after a restart. The tables seen
 * and heard list the changes, and the single test walks through both. The picture is judged by
 * stageColours and difference, the sound by loudness, which needs listen to have run before the
 * page connects its audio. Every change is redone at the end of its turn, so they pile up and are
 * compared together after the restart.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { newProject } from './project'

const clip = (page: Page, label: string) =>
  page.locator('[data-testid^="etl-clip-"]').filter({ hasText: label })

/** The picture of the stage as a person sees it: the colours of a coarse grid over it. */
async function stageColours(page: Page): Promise<number[]> {
  const style = '.epv-chip { visibility: hidden }' // "Device under load" comes and goes
  const photo = await page.locator('.epv-stage').screenshot({ style })
  // The photo is handed over as text because arguments to the page must be serialisable, and the
  // page has the means to decode and shrink it.
  return page.evaluate(async base64 => {
    const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
    const picture = await createImageBitmap(new Blob([bytes]))
    const grid = new OffscreenCanvas(32, 18).getContext('2d')
    if (!grid) throw new Error('no canvas')
    grid.imageSmoothingQuality = 'high'
    grid.drawImage(picture, 0, 0, 32, 18)
    return [...grid.getImageData(0, 0, 32, 18).data]
  }, photo.toString('base64'))
}

/**
 * The largest gap in any one channel of any cell, from 0 to 255, so a change in a small part of
 * the picture counts in full. For [10, 20] and [12, 50] it is 30.
 */
const difference = (some: number[], others: number[]) =>
  Math.max(...some.map((value, i) => Math.abs(value - (others[i] ?? 0))))

/** From now on the page can be heard by `loudness`. */
const listen = (page: Page) =>
  page.evaluate(() => {
    // The original is kept and used for the analyser too; calling the replaced method there would
    // be needless recursion.
    const connect = AudioNode.prototype.connect as (this: AudioNode, ...to: unknown[]) => AudioNode
    AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
      // Only what goes to the loudspeakers is tapped, and the sound still goes there as well. If
      // several nodes connect, the last one is heard.
      if (to[0] instanceof AudioDestinationNode) {
        const ear = new AnalyserNode(this.context, { fftSize: 8192, smoothingTimeConstant: 0 })
        connect.call(this, ear)
        Object.assign(window, { ear })
      }
      return connect.apply(this, to)
    } as AudioNode['connect']
  })

/** Plays from the start and answers how loud the 440 Hz of the footage are, in decibels. */
async function loudness(page: Page): Promise<number> {
  await page.keyboard.press('Shift+Space')
  // Gives playback time to begin, and the analyser time to fill with sound.
  await page.waitForTimeout(700)
  const heard = await page.evaluate(async () => {
    const { ear } = window as unknown as { ear: AnalyserNode }
    const levels = new Float32Array(ear.frequencyBinCount)
    let loudest = -Infinity
    for (let i = 0; i < 10; i++) {
      ear.getFloatFrequencyData(levels)
      // Finds the band that holds 440 Hz: at 48000 samples a second, 440 × 8192 / 48000 is about
      // 75. The loudest of ten readings evens out chance dips.
      loudest = Math.max(loudest, levels[Math.round((440 * ear.fftSize) / ear.context.sampleRate)] ?? 0)
      await new Promise(done => setTimeout(done, 50))
    }
    return loudest
  })
  await page.keyboard.press('Space')
  return heard
}

async function goToFirstSecond(page: Page) {
  // Goes back to the start first, so that the place reached doesn't depend on where the playhead
  // was.
  for (let i = 0; i < 10; i++) await page.keyboard.press('Shift+ArrowLeft')
  await page.keyboard.press('Shift+ArrowRight')
}

/** Drags the thumb of a slider in many small moves. */
async function slide(page: Page, testId: string, byPx: number) {
  const thumb = page.getByTestId(testId).locator('.tvp-thumb')
  // The mouse works with positions in the window, so the thumb has to be in sight before it is
  // measured.
  await thumb.scrollIntoViewIfNeeded()
  const box = await thumb.boundingBox()
  if (!box) throw new Error(`no thumb in ${testId}`)
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + byPx, y, { steps: 8 })
  await page.mouse.up()
}

interface Change {
  /**
   * Used only in the messages of failed checks; the clip and tab below decide where the change is
   * made.
   */
  what: string
  clip: string
  tab: 'edit' | 'color' | 'eq' | 'motion'
  make(page: Page): Promise<unknown>
}

const seen: Change[] = [
  { what: 'speed', clip: 'timer', tab: 'edit', make: page => slide(page, 'eip-speed', 30) },
  { what: 'grade', clip: 'timer', tab: 'color', make: page => slide(page, 'grade-saturation', -60) },
  {
    what: 'effect',
    clip: 'timer',
    tab: 'color',
    async make(page) {
      await page.getByTestId('look-effects-add').click()
      await page.getByRole('button', { name: 'Duotone' }).click()
    },
  },
  {
    what: 'camera motion',
    clip: 'timer',
    tab: 'motion',
    make: page => page.getByTestId('motion-sway').click(),
  },
  { what: 'size', clip: 'photo', tab: 'edit', make: page => slide(page, 'eip-scale', 15) },
  { what: 'shape', clip: 'photo', tab: 'edit', make: page => page.getByTestId('eip-shape-circle').click() },
  { what: 'opacity', clip: 'photo', tab: 'edit', make: page => slide(page, 'eip-opacity', -50) },
  {
    what: 'words',
    clip: 'Your title',
    tab: 'edit',
    // Keeps “Your title” in the words, since the clip is looked up by that label again later.
    // “Harbour” is what shows after the restart that the new words were kept.
    make: page => page.getByTestId('eip-text-content').fill('Your title is Harbour'),
  },
]
/**
 * Both sliders go to the left, so each change must make the tone quieter. The band at 400 lies
 * close to its 440 Hz.
 */
const heard: Change[] = [
  { what: 'volume', clip: 'timer', tab: 'edit', make: page => slide(page, 'eip-volume', -35) },
  { what: 'equaliser', clip: 'timer', tab: 'eq', make: page => slide(page, 'eq-band-400', -60) },
]

async function openTab(page: Page, { clip: label, tab }: Pick<Change, 'clip' | 'tab'>) {
  await clip(page, label).click()
  await page.getByTestId(`eip-tab-${tab}`).click()
}

/** All that the inspector says about the clips. */
async function inspected(page: Page) {
  const panels: string[] = []
  // Tabs shared by several changes are read more than once; what matters is that both runs visit
  // them in the same order.
  for (const change of [...seen, ...heard]) {
    await openTab(page, change)
    panels.push(await page.locator('.eip').ariaSnapshot())
  }
  return panels
}

test('every family of properties is changed by hand, seen or heard, undone in one step and kept', async () => {
  const app = await startApp({
    media: ['timer-10s.mp4', 'photo.png'],
    env: { TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}' },
  })
  const { page } = app
  // Comes before the project is opened, because connections made earlier would go unheard.
  await listen(page)
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  const media = (name: string) => page.getByTestId('elp-media').filter({ hasText: name })
  await media('timer-10s.mp4').click()
  await clip(page, 'timer').waitFor()
  await page.getByRole('button', { name: 'Add layer' }).click()
  await page.getByText('Video layer').click()
  // The photo gets a layer of its own, so that it can be seen together with the film beneath.
  await media('photo.png').dragTo(page.locator('.etl-track').nth(1), { targetPosition: { x: 200, y: 20 } })
  await clip(page, 'photo').waitFor()
  await page.getByTestId('elp-tab-text').click()
  await page.getByTestId('elp-text-title').click()
  await clip(page, 'Your title').waitFor()
  await page.keyboard.press('Escape') // its words wait to be typed over
  await goToFirstSecond(page)

  for (const change of seen) {
    await openTab(page, change)
    // Opening a tab may still alter the stage, and the picture taken next is the measure for all
    // three checks.
    await page.waitForTimeout(300)
    const before = await stageColours(page)
    const differs = async () => difference(await stageColours(page), before)
    await change.make(page)
    // Above 24 counts as changed and below 8 as the same; the gap between them keeps small
    // differences in drawing from deciding.
    await expect.poll(differs, { message: change.what }).toBeGreaterThan(24)
    // The slider moved in eight steps, yet a single undo has to bring back the picture from before
    // the drag.
    await page.keyboard.press('Control+z')
    await expect.poll(differs, { message: `${change.what} undone` }).toBeLessThan(8)
    await page.keyboard.press('Control+Shift+z')
    await expect.poll(differs, { message: `${change.what} redone` }).toBeGreaterThan(24)
  }

  for (const change of heard) {
    await openTab(page, change)
    const before = await loudness(page)
    await change.make(page)
    // At least 3 decibels quieter. After the undo the level must be within half a decibel of the
    // first one.
    expect(await loudness(page), change.what).toBeLessThan(before - 3)
    await page.keyboard.press('Control+z')
    expect(await loudness(page), `${change.what} undone`).toBeCloseTo(before, 0)
    await page.keyboard.press('Control+Shift+z')
  }

  // Measuring the sound has moved the playhead, and pictures can only be compared at the same
  // moment. After the restart the same steps follow in the same order.
  await goToFirstSecond(page)
  const panels = await inspected(page)
  const picture = await stageColours(page)
  await page.getByTestId('ave-close').click()
  // Waits for the library to be back, so that the project is closed before the application
  // restarts.
  await page.getByRole('option').first().waitFor()

  const { page: later } = await app.restart()
  await later.getByRole('option').first().dblclick()
  await clip(later, 'Harbour').waitFor()
  await goToFirstSecond(later)
  expect(await inspected(later)).toEqual(panels)
  await expect.poll(async () => difference(await stageColours(later), picture)).toBeLessThan(8)
})
