import { readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startApp, temporaryFolder } from './app'
import { cloudOf } from './cloud'
import { testMedia } from './media'

/** A server on this computer that no project has any business with. */
async function privateServer() {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(String(request.url))
    response.setHeader('access-control-allow-origin', '*')
    response.end('secret')
  })
  await new Promise<void>(done => server.listen(0, 'localhost', done))
  onTestFinished(() => void server.close())
  return { asked, address: `http://localhost:${(server.address() as AddressInfo).port}` }
}

const elsewhere = [
  '../../../account/sessions?a=',
  '..',
  'music:../../../../account/sessions?a=',
  'a%2f..%2fb',
]

test('a stranger’s project opens and plays, and sends no request anywhere, not even from an export', async () => {
  const { asked, address } = await privateServer()
  const track = { id: 'V', kind: 'video', label: 'Video', isMain: true, height: 88 }
  const words = { id: 'T', kind: 'text', label: 'Text', height: 58 }
  const clip = (id: string, startMs: number, source: object) => ({
    id,
    trackId: 'V',
    sourceType: 'file',
    mimeType: 'video/mp4',
    startMs,
    durationMs: 500,
    inMs: 0,
    ...source,
  })
  const clips = [
    ...elsewhere.map((orgFileId, index) => clip(`id-${index}`, 500 * index, { orgFileId, label: orgFileId })),
    clip('video', 2000, { srcUrl: `${address}/video`, orgFileId: 'gone' }),
    clip('photo', 2500, { srcUrl: `${address}/photo`, mimeType: 'image/png' }),
    clip('sound', 3000, { srcUrl: `${address}/sound`, mimeType: 'audio/mpeg', orgFileId: 'local:x' }),
    { ...clip('title', 0, { trackId: 'T', sourceType: 'text' }), text: { content: 'Hello' } },
  ]
  const shelf = elsewhere.map(orgFileId => ({ orgFileId, srcUrl: `${address}/shelf`, mimeType: 'video/mp4' }))
  const project = {
    format: 'tovu-mallo-project',
    version: 1,
    projectName: 'From a stranger',
    exportSettings: {},
    mediaRefs: elsewhere.map(orgFileId => ({ orgFileId })),
    composition: { width: 1280, height: 720, fps: 30, tracks: [words, track], clips, shelf },
  }
  const file = join(await temporaryFolder(), 'stranger.tmvx')
  writeFileSync(file, JSON.stringify(project))

  const app = await startApp({ open: [file] })
  const { page } = app
  const sent: string[] = []
  app.context.on('request', request => sent.push(request.url()))
  await page.getByTestId('etl-clip-title').waitFor()
  await page.keyboard.press('Space')
  const clipsInNeed = page.getByText('Some clips need attention')
  await clipsInNeed.waitFor()
  await page.waitForTimeout(2000)
  await page.keyboard.press('Escape')
  await clipsInNeed.waitFor({ state: 'hidden' })
  await page.getByTestId('ave-export').click()
  await expect.poll(() => page.getByTestId('ave-export-next').isDisabled()).toBe(true)
  expect(asked).toEqual([])
  expect(sent.length).toBeGreaterThan(0)
  expect(sent.filter(url => url.includes('/account/sessions'))).toEqual([])
})

test('a playlist in the cloud that calls itself a film opens no other film of this computer', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\nfile://${testMedia('red-2s.mp4')}\n#EXT-X-ENDLIST\n`
  await page.getByText('Let’s make something').waitFor()
  await page.getByRole('tab', { name: 'Cloud files' }).click()
  await page.locator('.file-manager input[type=file]').setInputFiles({
    name: 'holiday.mp4',
    mimeType: 'video/mp4',
    buffer: Buffer.from(playlist),
  })
  const uploaded = async () => {
    const { files } = await cloud.ask<{ files: { id: string }[] }>('GET', '~/files?scope=org&recursive=true')
    return files[0]?.id
  }
  await expect.poll(uploaded).toBeTruthy()
  const clip = {
    id: 'film',
    trackId: 'V',
    sourceType: 'file',
    mimeType: 'video/mp4',
    label: 'holiday.mp4',
    startMs: 0,
    durationMs: 1000,
    inMs: 0,
    orgFileId: await uploaded(),
  }
  await cloud.addProject('From a stranger', undefined, {
    width: 1280,
    height: 720,
    fps: 30,
    clips: [clip],
    tracks: [{ id: 'V', kind: 'video', label: 'Video', isMain: true, height: 88 }],
  })
  await page.getByRole('tab', { name: 'Projects' }).click()
  await page.reload()
  await page.getByRole('option', { name: 'From a stranger' }).dblclick()
  await page.getByTestId('etl-clip-film').waitFor()
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  await page.getByText('“holiday.mp4” can’t be read').waitFor()
  expect(readdirSync(app.savedDir)).toEqual([])
})
