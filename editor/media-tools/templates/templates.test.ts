/*
 * Checks the pure functions behind template cards and slot rows: the aspect label, the two summary
 * lines, and the way from clips to rows to saved slots. Inputs hold only the fields these
 * functions read, which is why they are cast to the full types.
 */
import { expect, test } from 'vitest'
import type { EditorClip } from '../../model/types'
import type { FillableSlot, TemplateSummary } from '../../services/videoEditorRecords'
import { slotRowsOf, wantedSlots } from './slotRows'
import { fillInfo, slotSummary, templateAspectLabel } from './templateTexts'

// The ratios are 1.78, 0.56, 1.02, 1.5 and 0.8. Within 0.05 of 1 counts as square, and whatever
// fits no named shape shows its own size.
test.each([
  [1920, 1080, '16:9'],
  [1080, 1920, '9:16'],
  [1100, 1080, '1:1'],
  [1620, 1080, '1620×1080'], // exactly 1.5 is not wide yet
  [1080, 1350, '1080×1350'],
])('%i by %i reads %s', (width, height, label) => expect(templateAspectLabel({ width, height })).toBe(label))

/**
 * Media slots come first, then text slots, with keys numbered across both.
 */
const slots = (media: number, text: number): FillableSlot[] =>
  [...Array<'media'>(media).fill('media'), ...Array<'text'>(text).fill('text')].map((kind, i) => ({
    key: `slot-${i}`,
    label: 'Here',
    kind,
  }))

test.each([
  [1, 0, '1 clip', '15s · 9:16 · 1 clip'],
  [3, 2, '3 clips · 2 text', '15s · 9:16 · 3 clips · 2 text'],
  [0, 2, '2 text', '15s · 9:16 · 0 clips · 2 text'],
  [0, 0, 'Ready to go', '15s · 9:16 · 0 clips'],
])('%i clips and %i texts to fill', (media, text, onCard, onFilling) => {
  // 14,500 ms is 14.5 s, which rounds up to the 15s expected in each row.
  const template = { width: 1080, height: 1920, durationMs: 14_500, slots: slots(media, text) }
  expect(slotSummary(template as TemplateSummary)).toBe(onCard)
  expect(fillInfo(template as TemplateSummary)).toBe(onFilling)
})

// Clip b is music and f has no file, so neither gives a row; d shows the fallback name for an
// empty label.
test('clips with a file and words can become slots, music and open slots can’t', () => {
  // Exactly as long as a description may be, so one more character in clip e brings the ellipsis.
  const words = 'a line of exactly thirty-two chr'
  const clips = [
    { id: 'a', sourceType: 'file', orgFileId: 'local:x', label: 'Beach', durationMs: 4240 },
    { id: 'b', sourceType: 'file', orgFileId: 'music:x', durationMs: 1000 },
    { id: 'c', sourceType: 'text', text: { content: words }, durationMs: 1000 },
    { id: 'd', sourceType: 'file', orgFileId: 'x', label: '', durationMs: 1000 },
    { id: 'e', sourceType: 'text', text: { content: `${words}!` }, durationMs: 1000 },
    { id: 'f', sourceType: 'file', slot: { kind: 'media' }, durationMs: 1000 },
  ]
  const rows = slotRowsOf(clips as EditorClip[])
  expect(rows.map(({ description, label, enabled }) => [description, label, enabled])).toEqual([
    ['Beach · 4.2s', 'Clip 1', true],
    [`“${words}”`, 'Text', false],
    ['Clip · 1.0s', 'Clip 2', true],
    [`“${words}…”`, 'Text', false],
  ])
  // The rows are a, c, d and e, so the third is clip d. With its tick gone and both texts unticked
  // from the start, only a is saved, under its description because its label is blank.
  const [first, , third] = rows
  if (first) first.label = '  '
  if (third) third.enabled = false
  expect(wantedSlots(rows)).toEqual([{ clipId: 'a', kind: 'media', label: 'Beach · 4.2s' }])
})
