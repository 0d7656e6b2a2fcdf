/*
 * Edits a project while processes of the running application are killed at random moments, then
 * checks what survives. Each round numbers its edits and notes their times, drops a media file,
 * and kills the shell, the browser or the cloud. After a shell or browser kill the application is
 * started again on the same data directory, and the number found in the title tells how much was
 * lost. A cloud kill ends the round early, and editing goes on in the same window. One seed
 * decides victims, times and sign-outs.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { seededRandom } from '../editor/model/fx/random'
import { startApp, type RunningApp } from './app'
import { testMedia } from './media'
import { newProject } from './project'

/** A few rounds each time; `TOVU_KILLS=200` for a long look. */
const rounds = Number(process.env.TOVU_KILLS ?? 6)
const seed = Number(process.env.TOVU_KILL_SEED ?? 1)

/** What a crash may take, and time for a busy machine. */
const safeAfterMs = 400 + 200

type Victim = 'shell' | 'browser' | 'cloud'

/**
 * The shell is killed by its own pid. The other two are found among its direct children in /proc
 * by a mark in their command line, which is why the test runs on Linux only.
 */
function kill({ process: { pid } }: RunningApp, victim: Victim): void {
  const marks = { browser: '--remote-debugging-pipe', cloud: 'cloud.js' }
  if (victim === 'shell') return void process.kill(pid ?? 0, 'SIGKILL')
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ').map(Number)
  const found = children.find(child => readFileSync(`/proc/${child}/cmdline`, 'utf8').includes(marks[victim]))
  if (found) process.kill(found, 'SIGKILL') // a cloud killed a moment ago may not be back yet
}

async function open(page: Page): Promise<void> {
  await page.getByRole('option', { name: 'Trip' }).dblclick()
  const recovery = page.getByTestId('veh-recovery-accept')
  const title = page.locator('[data-testid^="etl-clip-"]').first()
  await page.getByTestId('ave').waitFor()
  // Asking isVisible at once would answer no before the question had a chance to appear, and the
  // wait for a hidden button would then pass too early.
  await page.waitForTimeout(1500) // the copies are compared once the editor shows
  if (await recovery.isVisible()) await recovery.click()
  await recovery.waitFor({ state: 'hidden' })
  await title.click()
  await page.getByTestId('eip-text-content').waitFor()
}

async function signOutAndIn(page: Page): Promise<void> {
  await page.locator('.avatar').click()
  await page.getByText('Sign out', { exact: true }).click()
  await page.getByRole('button', { name: 'Sign out without one' }).click()
  await page.getByRole('button', { name: /^Continue as / }).click()
  await page.getByRole('option', { name: 'Trip' }).waitFor()
}

/** A recording, say: bytes that lie nowhere on this device, so they are kept and then sent to the cloud. */
async function dropFile(page: Page, name: string): Promise<void> {
  const bytes = readFileSync(testMedia('red-2s.mp4')).toString('base64')
  await page.getByTestId('elp-media-pane').evaluate(
    (pane, [fileName, content]) => {
      const data = new DataTransfer()
      const file = Uint8Array.from(atob(content), letter => letter.charCodeAt(0))
      data.items.add(new File([file], fileName, { type: 'video/mp4' }))
      pane.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }))
    },
    [name, bytes] as const,
  )
}

test.runIf(process.platform === 'linux')(
  'whatever is killed while somebody edits, only the last moment is lost, and no file',
  async () => {
    const random = seededRandom(seed)
    const pick = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)] as T
    let app = await startApp()
    await newProject(app.page, 'Trip')
    await app.page.getByRole('tab', { name: 'Text' }).click()
    await app.page.getByTestId('elp-text-title').click()
    await app.page.getByText('Saved just now').waitFor()

    let count = 0
    const files: string[] = []
    for (let round = 0; round < rounds; round++) {
      const { page } = app
      await page.getByRole('tab', { name: 'Media' }).click()
      const victim = pick<Victim>(['shell', 'browser', 'cloud'])
      // The kill comes between 0.7 and 3.7 seconds after this line, so the drop and the edits can
      // be at different stages.
      const killAtMs = Date.now() + 700 + 3000 * random()
      const fileName = `take-${round}.mp4`
      // Infinity stands for a card that never lost its pending mark. The comparison after the kill
      // is then false, and the file is not demanded later.
      let shownAtMs = Infinity
      const dropped = dropFile(page, fileName)
        .then(() => page.locator('.elp-card:not(.elp-card--pending)', { hasText: fileName }).waitFor())
        .then(() => (shownAtMs = Date.now()))
        .catch(() => undefined)

      const edits: { value: number; atMs: number }[] = []
      const words = page.getByTestId('eip-text-content')
      while (Date.now() < killAtMs) {
        // The count rises through all rounds and never starts again, so a greater number in the
        // title is a later edit.
        await words.fill(String(++count))
        edits.push({ value: count, atMs: Date.now() })
      }
      const killedAtMs = Date.now()
      kill(app, victim)
      if (victim === 'cloud') continue // the others go on, and the cloud comes back by itself
      await app.kill()
      await dropped
      // A file is demanded in later rounds only if its card was finished more than 600 ms before
      // the kill.
      if (shownAtMs < killedAtMs - safeAfterMs) files.push(fileName)

      app = await startApp({ dataDir: app.dataDir })
      await app.page.getByRole('option', { name: 'Trip' }).waitFor()
      if (random() < 0.3) await signOutAndIn(app.page)
      await open(app.page)
      const kept = Number(await app.page.getByTestId('eip-text-content').inputValue())
      // The first edit above the kept number is the oldest one lost. With 41 typed at 1000 ms, 42
      // at 1300 and the kill at 1500, a kept 41 makes 42 the lost edit, 200 ms old, which is
      // within the 600 allowed.
      const lost = edits.find(({ value }) => value > kept)
      const report = `round ${round}, ${victim}: ${kept} of ${count}`
      expect(lost ? killedAtMs - lost.atMs : 0, report).toBeLessThan(safeAfterMs)
      for (const name of files) await app.page.locator('.elp-card', { hasText: name }).first().waitFor()
      expect(await app.page.locator('.elp-card', { hasText: 'Missing' }).count(), report).toBe(0)
    }
  },
)
