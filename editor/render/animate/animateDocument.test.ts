/*
 * Checks how written html becomes an animation's page: what is kept of a whole page, which assets
 * and typefaces get in, and what checkAnimateHtml turns down. Oversized input is measured too, so
 * that a slow pattern shows up as a failing test.
 */
import { expect, test } from 'vitest'
import { faces } from '../../../fonts/faces.js'
import { FONT_CATALOG } from '../../model/text/fonts'
import { buildAnimateDocument, extractBodyHtml, FONT_BOLD_FILES } from './animateDocument'
import { checkAnimateHtml } from './checkAnimateHtml'

const built = (html: string) =>
  buildAnimateDocument({
    html,
    width: 640,
    height: 360,
    // One known token; null for the others shows that unknown ones stay as written.
    assetUrl: token => (token === 'logo' ? 'asset/logo' : null),
  })

test.each([
  { html: ' <b>Hi</b> ', body: '<b>Hi</b>' },
  {
    html: '<!doctype html><html><head><title>T</title><style>b{}</style></head><body class="x"><b>Hi</b></body></html>',
    body: '<style>b{}</style>\n<b>Hi</b>',
  },
  {
    html: '<html><head><script>a()</script></head><b>Hi</b></html>',
    body: '<script>a()</script>\n<b>Hi</b>',
  },
  { html: '<header>Hi</header>', body: '<header>Hi</header>' },
])('of $html the page keeps what draws', ({ html, body }) => {
  expect(extractBodyHtml(html)).toBe(body)
})

test.each(['<html <html>', '<html> <head', '<html><head><style>', '<body ', '<script ', '<link '])(
  'a page full of %s is read without delay',
  start => {
    // Up to 960,000 characters of openings without an end. The checker gets only the first
    // 500,000, which keeps it under its size limit of 512 KB.
    const html = `<html>${start.repeat(80_000)}`
    const before = process.cpuUsage()
    expect(extractBodyHtml(`${html}</head>`)).toBeTypeOf('string')
    expect(checkAnimateHtml(html.slice(0, 500_000))).toBeNull()
    const { user: workedUs } = process.cpuUsage(before) // unlike the time, the same on a busy machine
    expect(workedUs).toBeLessThan(10e6) // a minute, when each start is followed to the end
  },
)

test('assets come by their names, and only the typefaces that are used', () => {
  // The name ends at the dot, so "asset:logo.png" is replaced up to there, while the capital in
  // "asset:Logo" keeps it from matching.
  const page = built(
    '<img src="asset:logo"> asset:logo.png asset:other asset:Logo <b style="font-family:EdLora">',
  )
  expect(page).toContain('<img src="asset/logo"> asset/logo.png asset:other asset:Logo')
  // Only the font-face rules put the family in quotes. EdInter comes in unasked, and both families
  // count twice, for weights 400 and 700.
  expect([...page.matchAll(/font-family: '(\w+)'/g)].map(([, family]) => family)).toEqual([
    'EdInter',
    'EdInter',
    'EdLora',
    'EdLora',
  ])
  expect(page).toContain("connect-src 'none'")
})

// Holds the hand-written list to the faces of weight 700, so a bold file added in one place only
// fails here.
test('bold text has the cut that the rest of the editor has', () => {
  const families = new Set(FONT_CATALOG.map(({ css }) => css))
  const bold = faces.filter(({ family, weight }) => weight === 700 && families.has(family))
  expect(FONT_BOLD_FILES).toEqual(Object.fromEntries(bold.map(({ family, file }) => [family, file])))
})

// An "é" takes two bytes, so 256 * 1024 of them are exactly 512 KB and still pass; the script tag
// behind them tips the second case over.
test.each([
  ['é'.repeat(256 * 1024), null],
  [`${'é'.repeat(256 * 1024)}<script src="x">`, 'The html is 512 KB; keep it under 512 KB.'],
  ['<SCRIPT type="module" SRC=x></SCRIPT>', 'External scripts are not allowed'],
  ['<link rel="stylesheet" href="x">', 'External stylesheets are not allowed'],
  ['<script>fetch()</script>', null],
])('html is checked before it is kept', (html, problem) => {
  const found = checkAnimateHtml(html)
  if (problem) expect(found).toContain(problem)
  else expect(found).toBeNull()
})
