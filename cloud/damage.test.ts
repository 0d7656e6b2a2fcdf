import { existsSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from './server'

function folder() {
  const made = mkdtempSync(join(tmpdir(), 'tovu-damage-'))
  onTestFinished(() => rmSync(made, { recursive: true }))
  return made
}

async function run(dataFolder: string) {
  const cloud = await startCloud({ dataFolder, port: 0, print: () => undefined })
  const banner = async () => (await fetch(`${cloud.baseUrl}/app/banner`)).json() as Promise<{ data: unknown }>
  return { ...cloud, banner }
}

const damages: [string, (path: string) => void][] = [
  ['nonsense', path => writeFileSync(path, 'x'.repeat(9000))],
  ['nothing', path => truncateSync(path, 0)],
  ['half of it', path => truncateSync(path, 20_480)],
]

test.each(damages)(
  'a database that holds %s gives way to its copy, and people are told',
  async (_, damage) => {
    const dataFolder = folder()
    const first = await run(dataFolder)
    const owner = first.signInOwner()
    expect(await first.banner()).toEqual({ data: null })
    await first.close()

    damage(join(dataFolder, 'cloud.db'))
    const second = await run(dataFolder)
    expect(second.signInOwner()?.user.id).toBe(owner?.user.id)
    expect(await second.banner()).toMatchObject({
      data: { message: expect.stringContaining('taken its place') },
    })
    expect(readdirSync(dataFolder)).toContainEqual(expect.stringMatching(/^cloud\.db\.damaged-\d+$/))
    await second.close()
  },
)

test('without a copy the cloud starts empty', async () => {
  const dataFolder = folder()
  writeFileSync(join(dataFolder, 'cloud.db'), 'x'.repeat(9000))
  writeFileSync(join(dataFolder, 'cloud.db.copy'), 'damaged too')
  const cloud = await run(dataFolder)
  expect(cloud.signInOwner()).not.toBeNull()
  expect(await cloud.banner()).toMatchObject({ data: { message: expect.stringContaining('starts empty') } })
  await cloud.close()
  expect(existsSync(join(dataFolder, 'cloud.db.copy'))).toBe(true)
})
