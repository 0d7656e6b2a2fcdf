/*
 * Tests how settings are read from `.env` files and the environment. The first tests cover the
 * parsing of lines and the choice of file, the later ones what `readSettings` makes of the values.
 * Environments are plain objects made by the tests, which the code under test fills in or changes,
 * so they are checked afterwards too.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { parseEnvironment, readEnvironmentFile } from './environmentFile'
import { readSettings } from './settings'
import { temporaryFolder } from './testing/temporary'

test('lines of an environment file', () => {
  // Covers a comment, a line without a name, one without an equals sign, a Windows line end,
  // blanks kept inside quotes, a quote left open, and a value that itself holds '=' and '#'.
  const text = `# A=1\n=x\nnothing\r\n A = " two  words " \r\nB='one\nC=a=b # c\n`
  expect(parseEnvironment(text)).toEqual([
    ['A', ' two  words '],
    ['B', 'one'],
    ['C', 'a=b # c'],
  ])
})

test('the first file found fills in what is not set, and only our own names', async () => {
  const folder = await temporaryFolder()
  const [none, first, second] = ['none', 'first', 'second'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  for (const place of [first, second]) await mkdir(place)
  await writeFile(join(first, '.env'), 'TOVU_A=file\nTOVU_B=file\nNODE_OPTIONS=--require=x')
  await writeFile(join(second, '.env'), 'TOVU_C=file')
  // Set but empty still counts as set, so the file's `TOVU_A` does not replace it.
  const env: NodeJS.ProcessEnv = { TOVU_A: '' }
  // Once a file is found the second folder is not read, hence no `TOVU_C` below.
  expect(readEnvironmentFile(none, [first, second], env)).toBe(join(first, '.env'))
  expect(env).toEqual({ TOVU_A: '', TOVU_B: 'file' })
})

test('the working directory names no program, file or address, unless it is the application’s own', async () => {
  const folder = await temporaryFolder()
  const text = ['BROWSER=./run', 'API_BASE=http://x', 'FFMPEG=./run', 'DATA_DIR=.', 'HEADLESS=1']
  await writeFile(join(folder, '.env'), text.map(line => `TOVU_${line}\n`).join(''))
  const taken = (ownFolders: string[]) => {
    const env: NodeJS.ProcessEnv = {}
    expect(readEnvironmentFile(folder, ownFolders, env)).toBe(join(folder, '.env'))
    return Object.keys(env)
  }
  // From a foreign folder just the harmless switch is taken; the same file gives all five once the
  // folder is listed as our own.
  expect(taken([])).toEqual(['TOVU_HEADLESS'])
  expect(taken([folder])).toHaveLength(5)
})

test.each([
  [{ TOVU_API_BASE: 'https://x.test/api/v1//' }, 'https://x.test/api/v1'],
  [{ TOVU_API_BASE: '' }, null],
])('%j gives the API address %s', async (env, apiBase) => {
  expect(readSettings(await temporaryFolder(), env).apiBase).toBe(apiBase)
})

test('relative paths hold after the application has left the folder of its launch', async () => {
  const env = {
    TOVU_DATA_DIR: 'data',
    TOVU_SAVE_PATH: 'out',
    TOVU_BROWSER: './browser',
    TOVU_FFMPEG: 'ffmpeg7',
  }
  const { dataDir, ffmpeg } = readSettings(await temporaryFolder(), env)
  // Resolved paths are written back to `env`, because some of these variables are read there later
  // and not from the settings.
  expect([dataDir, env.TOVU_SAVE_PATH, env.TOVU_BROWSER]).toEqual(
    ['data', 'out', 'browser'].map(name => resolve(name)),
  )
  expect(ffmpeg).toBe('ffmpeg7') // it is looked for on PATH
})
