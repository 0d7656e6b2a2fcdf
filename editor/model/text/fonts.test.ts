// @vitest-environment node
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { EMOJI_FAMILY, FONT_CATALOG, fontFamilyCss } from './fonts'

test('every typeface of the catalogue is shipped and declared', () => {
  const folder = mkdtempSync(join(tmpdir(), 'fonts-'))
  // Set up before the script runs, so that the folder goes away even if the script fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The path is relative, so the tests must be run from the folder that holds "fonts"; a failing
  // script throws here.
  execFileSync('node', ['fonts/copy.js', folder])

  const stylesheet = readFileSync(join(folder, 'faces.css'), 'utf8')
  const faces = [...stylesheet.matchAll(/family: (\w+);\s+font-weight: (\d+);\s+src: url\('\.\/([^']+)'\)/g)]
  for (const [, , , file = ''] of faces) {
    expect(readFileSync(join(folder, file)).readUInt32BE(0), file).toBe(0x00010000) // TrueType
  }
  const regular = faces
    .filter(([, , weight]) => weight === '400')
    .map(([, family, , file]) => `${family} ${file}`)
  // Order counts too: the stylesheet must declare its regular faces as the catalogue lists them,
  // with the emoji face last. Other weights only have their files checked above.
  expect(regular).toEqual([
    ...FONT_CATALOG.map(font => `${font.css} ${font.file}`),
    `${EMOJI_FAMILY} NotoEmoji.ttf`,
  ])
})

test('text without a known typeface is set in Inter', () => {
  expect([fontFamilyCss('lobster'), fontFamilyCss('comic'), fontFamilyCss(undefined)]).toEqual([
    'EdLobster',
    'EdInter',
    'EdInter',
  ])
})
