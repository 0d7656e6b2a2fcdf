/*
 * Runs the shell with a real browser and drives its page through Playwright. The setup writes a
 * tiny application into a temporary folder, starts the shell on it and connects to the browser's
 * debugging port. All tests share that shell and its first page and run in order, so each must
 * leave one window open, and the one that quits comes last. What the shell sends to a page is
 * gathered there in `heard`, which the tests poll.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type BrowserContext, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { TovuShell } from '../bridge/tovuShell'
import { readSettings } from './settings'
import { startShell, type Shell } from './shell'
import { bundle } from './testing/bundle'

/**
 * These two exist in the page, not in this process: functions given to `evaluate` run over there.
 */
declare const tovuShell: TovuShell
declare const heard: unknown[]

/** The real shell and browser, with a page that offers the bridge and nothing else. */
const bridgePage = `<!doctype html><input type="file" multiple><script type="module">
  import { createTovuShell } from './tovuShell.js'
  const shell = createTovuShell(__tovuHost)
  window.heard = []
  shell.onOpenProjectFile(({ name, data }) => heard.push([name, new TextDecoder().decode(data)]))
  shell.onStoreChanged(change => heard.push(change))
  shell.onCloseRequested(() => shell.closeNow())
  window.tovuShell = shell
</script>`

let folder: string
let shell: Shell
let context: BrowserContext
let page: Page
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'app-'))
  await mkdir(join(folder, 'dist/page'), { recursive: true })
  await writeFile(join(folder, 'package.json'), '{"version": "1.2.3"}')
  await writeFile(join(folder, 'dist/page/index.html'), bridgePage)
  // The page imports the bridge as './tovuShell.js', so it has to lie beside index.html before the
  // shell starts.
  await bundle(
    join(import.meta.dirname, '../bridge/tovuShell.ts'),
    join(folder, 'dist/page/tovuShell.js'),
    false,
  )
  await writeFile(join(folder, 'first.tmvx'), 'one')
  await writeFile(join(folder, 'second.tmvx'), 'two')

  const settings = readSettings(folder, {
    TOVU_API_BASE: 'http://localhost:9/api/v1',
    TOVU_DATA_DIR: join(folder, 'data'),
    TOVU_HEADLESS: '1',
    TOVU_DEBUG_PORT: '1',
  })
  // The file is named relative to `cwd`, as a launch from a terminal would do.
  shell = await startShell(settings, folder, { argv: ['app', 'first.tmvx'], cwd: folder })
  // Chromium writes the port it chose on the first line of this file.
  const [port] = (await readFile(join(folder, 'data/browser/DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
    noDefaults: true,
    isLocal: true,
  })
  context = browser.contexts()[0] as BrowserContext
  // Without a listener Playwright dismisses dialogs by itself, which would get ahead of the shell.
  context.on('dialog', () => {}) // the shell answers them
  page = context.pages()[0] as Page
  await ready(page)
})
afterAll(async () => {
  // The last test has already quit the shell by now, so this second call has to do no harm; it
  // matters when a test failed earlier.
  await shell.quit()
  await shell.ended
  // Tries again for a while, as files may still be held just after the browser ends.
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
})

/**
 * The page sets this global last, so its listeners are registered by then.
 */
const ready = (page: Page) => page.waitForFunction('window.tovuShell')
const hears = (page: Page, what: unknown) =>
  vi.waitFor(async () => expect(await page.evaluate(() => heard)).toContainEqual(what))

test('files of the first and of a later launch reach the page', async () => {
  await hears(page, ['first.tmvx', 'one'])
  await shell.onSecondLaunch({ argv: ['app', './second.tmvx'], cwd: folder })
  await hears(page, ['second.tmvx', 'two'])
  // The later launch used the window that was there and opened no other.
  expect(context.pages()).toHaveLength(1)
})

test('the page learns about the application and its displays', async () => {
  const [info, signature] = await page.evaluate(async () => [
    await tovuShell.appInfo(),
    tovuShell.displaySignature(),
  ])
  expect(info).toMatchObject({ version: '1.2.3', packaged: false })
  // One display at the origin with a scale of 1, for example '0,0,1280x720@1'.
  expect(signature).toMatch(/^0,0,\d+x\d+@1$/)
})

test('media is used by grant, and stashed or saved without passing a path', async () => {
  await writeFile(join(folder, 'clip.mp4'), 'film')
  // Gives the input a file from the disk, standing in for one dropped on the page.
  await page.setInputFiles('input', join(folder, 'clip.mp4'))
  const texts = await page.evaluate(async () => {
    const input = document.querySelector('input') as HTMLInputElement
    const [dropped] = await tovuShell.grantDroppedMedia([...(input.files ?? [])])
    const stashed = await tovuShell.stashMedia({
      data: new TextEncoder().encode('voice'),
      name: 'a.webm',
      mimeType: '',
    })
    const load = async (id = '') => (await fetch(`http://media.localhost/${id}`)).text()
    const before = [await load(dropped?.id), await load(stashed.ok ? stashed.file.id : '')]
    await tovuShell.forgetLocalMedia()
    // The same grant that answered 'film' a moment ago must now find nothing.
    return [...before, await load(dropped?.id)]
  })
  expect(texts).toEqual(['film', 'voice', 'Not found'])
})

test('a second window hears what the first one stores, and closes when its page agrees', async () => {
  // Waiting starts before the window is asked for, or the event could be missed.
  const opening = context.waitForEvent('page')
  await page.evaluate(() => tovuShell.newWindow())
  const second = await opening
  await ready(second)
  const change = { key: 'tovu-mallo-session', value: 'fresh' }
  // The change is passed as an argument, since a function sent to the page cannot see variables of
  // this process.
  await page.evaluate(({ key, value }) => tovuShell.storeWrite(key, value), change)
  await hears(second, change)
  // The window that wrote is not told of its own change. Checked after the second has heard it,
  // when a message would have had time to arrive.
  expect(await page.evaluate(() => heard)).not.toContainEqual(change)
  const closed = second.waitForEvent('close')
  // With `runBeforeUnload` this does not wait for the page to close, hence the separate wait for
  // the event.
  await second.close({ runBeforeUnload: true })
  await closed
  expect(context.pages()).toHaveLength(1)
})

test('quitting writes what was still waiting', async () => {
  await page.evaluate(async () => {
    await tovuShell.vaultMarker({ key: 'f1', open: true })
    await tovuShell.storeWrite('last', 'word')
    // Not awaited, as the page may be gone before an answer comes.
    void tovuShell.quit()
  })
  expect(await shell.ended).toBe(true)
  const store = JSON.parse(await readFile(join(folder, 'data/tovu-mallo-store.json'), 'utf8')) as object
  expect(store).toMatchObject({ last: 'word' })
  // An orderly quit leaves no open marker behind.
  await expect(readFile(join(folder, 'data/project-vault/f1/open.marker'))).rejects.toThrow('ENOENT')
})
