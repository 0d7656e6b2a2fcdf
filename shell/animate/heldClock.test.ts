/*
 * Runs holdClock inside pages of a real offscreen browser and checks that time there moves only by
 * ticks. Each case is a small document, an expression and the values it must have at 0, 100, 200
 * and 300 ms. The tests share one server and one browser, while each run opens a page of its own
 * and closes it again.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startOffscreen, type Offscreen } from '../../platform/offscreen'
import { holdClock } from './heldClock'
import { startAnimationServer } from './testing/animationServer'

let server: Awaited<ReturnType<typeof startAnimationServer>>
let browser: Offscreen
beforeAll(async () => {
  // The server comes first because the browser needs its port and profile folder. They end in
  // reverse, since stopping the server deletes the folder in which the profile lies.
  server = await startAnimationServer()
  browser = await startOffscreen(server.browserOptions)
})
afterAll(async () => {
  await browser.quit()
  await server.stop()
})

const EPOCH_MS = Date.UTC(2030, 0, 1)

/** Takes a page through frames of 100 ms and answers what an expression says after each. */
async function seen(document: string, expression: string, frames = 4): Promise<unknown[]> {
  const { url, takeDown } = server.pages.putUp(`<!doctype html><body>${document}</body>`, [])
  // A function put into a template becomes its source text, which is called at once in the page.
  // The seed is the same for each run, and the test of chance rests on that.
  const script = `(${holdClock})(${EPOCH_MS}, 1)`
  const page = await browser.open({ url, width: 100, height: 100, script })
  try {
    // Loading and the first painting take real time, so they are waited for before the page's own
    // time is set to 0 and what moves is dated from there.
    await page.evaluate('__tovu.ready()')
    await page.evaluate('__tovu.freeze(0)')
    const values: unknown[] = []
    for (let frame = 0; frame < frames; frame++) {
      // Frame 0 is at 0 ms, so the first value tells how things stand before any time has passed.
      await page.evaluate(`__tovu.tick(${frame * 100}, ${frame})`)
      values.push(await page.evaluate(expression))
    }
    return values
  } finally {
    takeDown()
    await page.close()
  }
}

/**
 * The element's id also makes it a global variable, which is how the expressions and scripts can
 * say just b.
 */
const moving = (how: string) =>
  `<style>@keyframes move { to { left: 200px } } b { position: absolute; left: 0; ${how} }</style><b id="b"></b>`
const place = 'parseFloat(getComputedStyle(b).left)'

// The interval of 40 ms is due at 40 and 80, then at 120, 160 and 200, then at 240 and 280, hence
// 0, 2, 5, 7. In the held case, 200 px in 400 ms make 50 px by the second frame; the timer due at
// 150 runs before animations are driven to 200, so the pause already counts and 50 stays. The
// drawing grows by 80 in 400 ms, so by 20 a frame.
test.each([
  {
    what: 'an interval runs on time, also several times a frame',
    document: '<script>let n = 0; setInterval(() => n++, 40)</script>',
    says: 'n',
    values: [0, 2, 5, 7],
  },
  {
    what: 'code that waits goes on within the frame',
    document: `<script>const at = []
      ;(async () => { for (;;) { await new Promise(go => setTimeout(go, 50)); at.push(performance.now()) } })()
    </script>`,
    says: 'at.join()',
    values: ['', '50,100', '50,100,150,200', '50,100,150,200,250,300'],
  },
  {
    what: 'animation frames, the clock and the date agree',
    document: `<script>const frames = []
      requestAnimationFrame(function draw(now) {
        frames.push(now === performance.now() && +new Date() === Date.now() && Date.now() - ${EPOCH_MS})
        requestAnimationFrame(draw)
      })</script>`,
    says: 'frames.join()',
    values: ['0', '0,100', '0,100,200', '0,100,200,300'],
  },
  {
    what: 'a CSS animation moves and then stays',
    document: moving('animation: move 200ms linear forwards'),
    says: place,
    values: [0, 100, 200, 200],
  },
  {
    what: 'a short one is not over before the first frame, and a held one is held',
    document: `${moving('animation: move 400ms linear')}<script>setTimeout(() => (b.style.animationPlayState = 'paused'), 150)</script>`,
    says: place,
    values: [0, 50, 50, 50],
  },
  {
    what: 'what waits for the end of an animation goes on',
    document: `<b id="b"></b><script>b.animate([{ left: 0 }, { left: '9px' }], 100).finished.then(() => (b.title = 'done'))</script>`,
    says: 'b.title',
    values: ['', 'done', 'done', 'done'],
  },
  {
    what: 'drawings that move by themselves are moved along',
    document:
      '<svg><rect id="r" width="0"><animate attributeName="width" from="0" to="80" dur="400ms" fill="freeze"/></rect></svg>',
    says: 'Math.round(r.width.animVal.value)',
    values: [0, 20, 40, 60],
  },
  {
    what: 'the page can draw each frame itself; a failure is its own affair',
    document: `<script>let drawn; window.tovuFrame = async (ms, frame) => { drawn = ms + '/' + frame; throw 1 }</script>`,
    says: 'drawn',
    values: ['0/0', '100/1', '200/2', '300/3'],
  },
])('$what', async ({ document, says, values }) => {
  expect(await seen(document, says)).toEqual(values)
})

test('chance is the same each time', async () => {
  const first = await seen('', 'Math.random()', 2)
  // Two different values rule out a constant, which would also pass the comparison below.
  expect(new Set(first).size).toBe(2)
  expect(await seen('', 'Math.random()', 2)).toEqual(first)
})
