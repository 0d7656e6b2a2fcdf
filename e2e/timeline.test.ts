/*
 * Works the timeline with real mouse and drag input and compares what it shows, as lines of text,
 * with what is expected. Positions and widths are read off the page by one function, which the
 * helpers call during a drag, after it and after undo and redo. The long test is a single chain:
 * each gesture leaves its result in place, and the next expectation builds on it. A second, short
 * test looks for running animations among the transitions on offer.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { testMedia } from './media'

/** Lets go of files from the desktop over a layer, some pixels from its left end. */
async function dropFiles(page: Page, names: string[], layer: string, x: number): Promise<void> {
  // Files from the desktop lie outside what the page's mouse can carry, so the drag is sent as raw
  // browser input over a DevTools session, which is detached at the end.
  const session = await page.context().newCDPSession(page)
  const lane = await page.getByTestId(layer).first().boundingBox()
  if (!lane) throw new Error(`No layer ${layer}`)
  const data = { items: [], files: names.map(testMedia), dragOperationsMask: 1 }
  const send = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    session.send('Input.dispatchDragEvent', { type, x: lane.x + x, y: lane.y + 30, data })
  await send('dragEnter')
  // While files are held over a page, the browser keeps telling it so.
  const landings = async () => {
    await send('dragOver')
    return page.getByTestId('etl-landing').count()
  }
  // Each try sends another dragOver, and the drop waits until the page shows one landing for each
  // file. With two files it must count 2 before anything is let go.
  await expect.poll(landings).toBe(names.length)
  await send('drop')
  await session.detach()
}

/** What the timeline shows once everything has glided into place: its layers, and each clip with its fades. */
async function shownOn(page: Page): Promise<string[]> {
  // A clip measured in mid-glide would give a passing position, so this waits until no element
  // matching .etl-clip has a running animation.
  await page.waitForFunction(() => {
    const isGliding = ({ effect, playState }: Animation) =>
      playState === 'running' && (effect as KeyframeEffect).target?.matches('.etl-clip')
    return !document.getAnimations().some(isGliding)
  })
  // The callback runs inside the page and can't reach functions of the test, which is why placeOf
  // is declared within it. Clips are looked up in the whole document and given to the layer whose
  // height holds their top edge; the lower bound counts as inside and the upper one doesn't, so a
  // clip on the border of two layers is listed once.
  return page.locator('.etl-track').evaluateAll(layers => {
    const clips = [...document.querySelectorAll('.etl-clip')].map(clip => ({ clip, ...placeOf(clip) }))
    return layers.flatMap(layer => {
      const row = placeOf(layer)
      const inside = clips.filter(({ y }) => y >= row.y && y < row.y + row.height)
      return [
        layer.querySelector('.etl-name')?.textContent ?? '',
        ...inside
          .sort((a, b) => a.x - b.x)
          .map(({ clip, x, width }) => {
            const fades = [...clip.querySelectorAll('.ecf-line')].map(line => line.getAttribute('d'))
            const name = clip.getAttribute('aria-label')
            // Taking off 188 makes a clip at the start of its layer read 0. Without fades the join
            // adds nothing, and the line is just name, place and width.
            return [`  ${name} at ${x - row.x - 188}, ${width} wide`, ...fades].join(', fades ')
          }),
      ]
    })
    function placeOf(element: Element) {
      const { x, y, width, height } = element.getBoundingClientRect()
      return { x: Math.round(x), y, width: Math.round(width), height }
    }
  })
}

const clip = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first()

interface Grip {
  /** From the left end, or when negative from the right end. */
  x?: number
  /**
   * From the top edge of the clip.
   */
  y?: number
  /**
   * A selector within the clip. When given, its centre is gripped, and x and y play no part.
   */
  part?: string
}

/** Drags by the real mouse; answers what the timeline showed just before the button was let go. */
async function drag(page: Page, name: string, { x = 40, y = 45, part }: Grip, dx: number, dy = 0) {
  const whole = clip(page, name)
  const box = await (part ? whole.locator(part) : whole).boundingBox()
  if (!box) throw new Error(`"${name}" is not in view`)
  const [fromX, fromY] = part
    ? [box.x + box.width / 2, box.y + box.height / 2]
    : [box.x + (x < 0 ? box.width + x : x), box.y + y]
  return dragFrom(page, fromX, fromY, dx, dy)
}

async function dragFrom(page: Page, x: number, y: number, dx: number, dy: number) {
  await page.mouse.move(x, y)
  await page.mouse.down()
  // Moving in six steps gives the page a run of mouse moves, as a hand would, instead of one jump.
  await page.mouse.move(x + dx, y + dy, { steps: 6 })
  const ghost = await shownOn(page)
  const marks = await page.getByTestId('etl-snap-guide').count()
  await page.mouse.up()
  return { ghost, marks }
}

test('every gesture does what its ghost showed, and is undone in one step', async () => {
  const app = await startApp({ env: { TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}' } })
  const { page } = app
  await page.getByRole('button', { name: 'New project' }).first().click()
  await page.getByRole('button', { name: 'Start editing' }).click()

  /** Undoes the latest step, which must bring back what was there before, and does it again. */
  async function expectOneStep(before: string[]) {
    const after = await shownOn(page)
    expect(after).not.toEqual(before)
    await page.keyboard.press('Control+z')
    await expect.poll(() => shownOn(page)).toEqual(before)
    await page.keyboard.press('Control+Shift+z')
    await expect.poll(() => shownOn(page)).toEqual(after)
  }
  // Runs one gesture and holds three things against each other: the view just before release, the
  // view after it and the expected lines. Undo and redo follow, so the timeline ends in the
  // changed state and the next gesture starts from there.
  async function gesture(act: () => Promise<{ ghost: string[]; marks: number }>, expected: string[]) {
    const before = await shownOn(page)
    const { ghost, marks } = await act()
    expect(await shownOn(page)).toEqual(ghost)
    expect(ghost).toEqual(expected)
    await expectOneStep(before)
    return marks
  }

  // ---- Drops ----
  await dropFiles(page, ['red-2s.mp4', 'timer-10s.mp4'], 'etl-lane-video-main', 300)
  await page.getByText('2 added to your timeline').waitFor()
  const dropped = await shownOn(page)
  expect(dropped).toEqual([
    'Text',
    'Video',
    '  red-2s.mp4 at 0, 120 wide',
    '  timer-10s.mp4 at 120, 600 wide',
    'Audio',
  ])
  await dropFiles(page, ['tone-3s.mp3'], 'etl-lane-audio', 68)
  await clip(page, 'tone-3s.mp3').waitFor()
  await expectOneStep(dropped)

  // ---- Moves ----
  const [red, timer] = ['  red-2s.mp4 at', '  timer-10s.mp4 at']
  const sound = ['Audio', '  tone-3s.mp3 at 60, 180 wide']
  await gesture(
    () => drag(page, 'red-2s.mp4', {}, 400),
    ['Text', 'Video', `${timer} 0, 600 wide`, `${red} 600, 120 wide`, ...sound],
  )
  const onNewLayer = await shownOn(page)
  // Left by 300 and up by 90: the clip goes from 600 to 300 and gets a layer of its own above the
  // main one.
  await drag(page, 'red-2s.mp4', {}, -300, -90)
  const overlay = ['Text', 'Video 2', `${red} 300, 120 wide`, 'Video']
  expect(await shownOn(page)).toEqual([...overlay, `${timer} 0, 600 wide`, ...sound])
  await expectOneStep(onNewLayer)

  // ---- Snapping: 6 px short of the end of the sound ----
  const guides = await gesture(
    () => drag(page, 'red-2s.mp4', {}, -54),
    ['Text', 'Video 2', `${red} 240, 120 wide`, 'Video', `${timer} 0, 600 wide`, ...sound],
  )
  // The drag of -54 alone would end at 300 - 54 = 246. The sound ends at 60 + 180 = 240, so the
  // clip is pulled the last 6 px, and one guide shows it.
  expect(guides).toBe(1)
  // Later expectations spread this array, so it has to follow each change to the red clip.
  overlay[2] = `${red} 240, 120 wide`

  // ---- Trims ----
  await gesture(
    () => drag(page, 'timer-10s.mp4', { part: '.etl-trim--end' }, -120),
    [...overlay, `${timer} 0, 480 wide`, ...sound],
  )
  // Trimming the start moves the left end from 240 to 270 and takes 30 off the width, so the right
  // end stays at 360.
  await gesture(
    () => drag(page, 'red-2s.mp4', { part: '.etl-trim--start' }, 30),
    ['Text', 'Video 2', `${red} 270, 90 wide`, 'Video', `${timer} 0, 480 wide`, ...sound],
  )
  overlay[2] = `${red} 270, 90 wide`

  // ---- A fade ----
  await clip(page, 'timer-10s.mp4').click({ position: { x: 400, y: 60 } })
  await gesture(
    () => drag(page, 'timer-10s.mp4', { part: '.ecf-handle--in' }, 60),
    [...overlay, expect.stringMatching(/timer.*480 wide, fades M/), ...sound],
  )
  // Index 4 is the timer's line, after Text, Video 2, the red clip and Video. It is kept to see
  // where the fade goes when the clip is cut.
  const faded = (await shownOn(page))[4]

  // ---- A cut, where the line shows ----
  await page.getByTestId('etl-tool-blade').click()
  const whole = await shownOn(page)
  const box = await clip(page, 'timer-10s.mp4').boundingBox()
  await page.mouse.move((box?.x ?? 0) + 180, (box?.y ?? 0) + 50)
  const line = await page.getByTestId('etl-blade').boundingBox()
  // Compares the middle of the blade line with the mouse, to within half a pixel.
  expect((line?.x ?? 0) + (line?.width ?? 0) / 2 - (box?.x ?? 0)).toBeCloseTo(180, 0)
  await page.mouse.down()
  await page.mouse.up()
  // The left part keeps the fade unchanged and is 180 wide; the right part starts at 180 with the
  // other 480 - 180 = 300 and has no fade.
  expect(await shownOn(page)).toEqual([
    ...overlay,
    faded?.replace('480 wide', '180 wide'),
    `${timer} 180, 300 wide`,
    ...sound,
  ])
  await expectOneStep(whole)
  await page.keyboard.press('Escape')

  // ---- The order of layers ----
  const grip = await page.locator('.etl-order').nth(1).boundingBox()
  await gesture(
    () => dragFrom(page, (grip?.x ?? 0) + 8, (grip?.y ?? 0) + 30, 0, 120),
    ['Text', 'Video', expect.anything(), expect.anything(), ...overlay.slice(1, 3), ...sound],
  )

  // ---- The browser would take this key for itself ----
  const single = await shownOn(page)
  // The copy must land right behind the original, at 60 + 180 = 240.
  await clip(page, 'tone-3s.mp3').click()
  await page.keyboard.press('Control+d')
  await expect.poll(() => shownOn(page)).toEqual([...single, '  tone-3s.mp3 at 240, 180 wide'])
  await expectOneStep(single)
})

test('the transitions to choose from play in the page as it was built', async () => {
  const { page } = await startApp({ env: { TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}' } })
  await page.getByRole('button', { name: 'New project' }).first().click()
  await page.getByRole('button', { name: 'Start editing' }).click()
  await dropFiles(page, ['red-2s.mp4', 'timer-10s.mp4'], 'etl-lane-video-main', 300)
  await page.getByTestId(/^etl-junction-/).click()
  await page.getByTestId('ave-transition-fade').hover()
  const playing = () =>
    page.evaluate(() =>
      document.getAnimations().flatMap(animation => {
        // Animations that aren't CSS animations have no animationName; the empty default lets them
        // fall through the filter.
        const { animationName = '' } = animation as CSSAnimation
        return animationName.startsWith('etp-') && animation.playState === 'running' ? animationName : []
      }),
    )
  await expect.poll(playing).not.toEqual([])
})
