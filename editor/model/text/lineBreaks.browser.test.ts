/*
 * Checks the breaking of titles with the browser's own canvas. One test wraps a long mixed text
 * and measures its lines again, the other watches when a repeated call measures anew. Both lean on
 * page-wide state: one canvas context and the last wrap kept for each text object.
 */
import { expect, test, vi } from 'vitest'
import type { ClipText } from '../types'
import { roomInEm, wrappedText } from './lineBreaks'
import { textMeasureContext } from './measure'
import { textPreset } from './textPresets'

const frame = { width: 1920, height: 1080 }
const titleOf = (content: string): ClipText => ({ ...textPreset('title').style, content, bold: false })

test('each line takes as many words as fit, also of a long text', () => {
  const words = ['To', 'AVATAR', 'a', 'fjord,', 'well-known', 'illicit', 'WWWWW', '最初の、言葉', 'Ta.']
  const content = Array.from({ length: 3000 }, (_, i) => words[(i * i + (i >> 3)) % words.length]).join(' ')
  const text = titleOf(content)
  const lines = wrappedText({ text }, frame).split('\n')
  const room = roomInEm({ text }, frame) * 100
  // Measures in the 100px font that the wrapping above left on the shared context, so it must come
  // after it.
  const widthOf = (line: string) => textMeasureContext()?.measureText(line).width
  expect(lines.join('').replaceAll(' ', '')).toBe(content.replaceAll(' ', ''))
  for (const [i, line] of lines.slice(0, -1).entries()) {
    // The least that could have joined the line: a word up to its hyphen, or one East Asian
    // character.
    const next = /^(?:[^\s\-\u3000-\u9fff]+-?|.[、]?)/u.exec(lines[i + 1] ?? '')?.[0] ?? ''
    const gap = /[-\u3000-\u9fff]$/u.test(line) ? '' : ' '
    expect(widthOf(line)).toBeLessThanOrEqual(room)
    expect(widthOf(line + gap + next), `${line}|${next}`).toBeGreaterThan(room)
  }
})

test('a text is measured again only after a change', () => {
  const text = titleOf('Words that are wider than the frame, and therefore stand in several lines')
  const before = wrappedText({ text }, frame)
  const measure = vi.spyOn(CanvasRenderingContext2D.prototype, 'measureText')
  expect(wrappedText({ text }, frame)).toBe(before)
  expect(measure).not.toHaveBeenCalled()
  // The object stays the same, but its room shrinks from about 19.8 to 9.9 em, so the kept wrap no
  // longer matches.
  text.fontSizePct *= 2
  expect(wrappedText({ text }, frame).split('\n').length).toBeGreaterThan(before.split('\n').length)
  document.fonts.dispatchEvent(new Event('loadingdone'))
  measure.mockClear()
  wrappedText({ text }, frame)
  expect(measure).toHaveBeenCalled()
  measure.mockRestore()
})
