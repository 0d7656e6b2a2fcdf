/*
 * Serves a made-up release from a local server and expects the application to run its installer
 * and then quit with code 0.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startApp, temporaryFolder } from './app'

test('a new version is fetched, checked and installed when the person says so', async () => {
  const installed = join(await temporaryFolder(), 'installed')
  // The installer is a shell script that writes its first argument to a file, so the file proves
  // both that it ran and how it was called.
  const installer = `#!/bin/sh\necho "$1" > '${installed}'\n`
  const release = {
    version: '99.0.0',
    url: 'installer',
    sha512: createHash('sha512').update(installer).digest('base64'),
  }
  const feed = createServer(({ url }, answer) =>
    answer.end(url === '/feed.json' ? JSON.stringify(release) : installer),
  )
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>(done => feed.listen(0, '127.0.0.1', done))
  onTestFinished(() => void feed.close())
  const { port } = feed.address() as AddressInfo

  const app = await startApp({ env: { TOVU_UPDATE_FEED: `http://127.0.0.1:${port}/feed.json` } })
  const { page } = app
  await page.locator('.avatar').click()
  await page.getByText('About & updates').click()
  await page.getByRole('button', { name: 'Restart to install 99.0.0' }).click()
  // Until the installer has run there is no file, and the failed read counts as empty.
  await expect.poll(() => readFile(installed, 'utf8').catch(() => '')).toBe('--start\n')
  await expect.poll(() => app.process.exitCode).toBe(0)
})
