/*
 * Runs an offscreen browser against a page server and takes one page through loading, evaluating
 * and capturing. Whatever foreign path is asked for, the server hands out the same text, which
 * tries to leave as soon as it loads.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startOffscreen } from './offscreen'
import { startPageServer } from './pageServer'
import { pageFolder } from './testing/startTestRuntime'

const document = `<body style="margin:0"><script>
  window.early = window.clock
  location.href = 'http://media.localhost/away'
  open('about:blank')
  function draw(colour) { document.body.innerHTML = '<div style="width:50px;height:40px;background:' + colour + '">' }
</script>`

test('a page is stepped and photographed, keeps its transparency and stays where it is', async () => {
  const server = await startPageServer({
    pageFolder,
    exchange: async () => {},
    pageMayLoad: async () => {},
    foreign: () => ({ text: document, mimeType: 'text/html' }),
  })
  const profile = mkdtempSync(join(tmpdir(), 'offscreen-'))
  const browser = await startOffscreen({ profile, port: server.port })
  try {
    const url = 'http://animate.localhost/job/index.html'
    const page = await browser.open({ url, width: 100, height: 80, script: 'window.clock = 7' })
    // `early` is 7 only if the given script ran before the page's own, and the address is still
    // `url` only if the move to the media host was cancelled. The promise shows that `evaluate`
    // waits for a result.
    expect(await page.evaluate('Promise.resolve([early, location.href])')).toEqual([7, url])
    await expect(page.evaluate('missing()')).rejects.toThrow(/missing is not defined/)
    await page.evaluate('draw("red")')
    const picture = await page.capture()
    await page.evaluate('draw("blue")')
    expect((await page.capture()).equals(picture)).toBe(false)
    // The page itself decodes the PNG. The point (10, 10) lies in the red box of 50 by 40; (90,
    // 70) lies outside it, where even alpha has to be 0.
    const pixels = await page.evaluate(`(async () => {
      const blob = await (await fetch('data:image/png;base64,${picture.toString('base64')}')).blob()
      const canvas = new OffscreenCanvas(100, 80).getContext('2d')
      canvas.drawImage(await createImageBitmap(blob), 0, 0)
      return [[10, 10], [90, 70]].map(([x, y]) => [...canvas.getImageData(x, y, 1, 1).data])
    })()`)
    expect(pixels).toEqual([
      [255, 0, 0, 255],
      [0, 0, 0, 0],
    ])
    await page.close()
    // The offscreen browser is given only the media and the foreign host, so the application's
    // address fails to load.
    await expect(browser.open({ url: 'http://app.localhost/', width: 9, height: 9 })).rejects.toThrow(
      /did not load/,
    )
  } finally {
    // The browser quits before its profile is removed; the retries allow for files that are still
    // held or written for a moment.
    await browser.quit()
    server.close()
    rmSync(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
})
