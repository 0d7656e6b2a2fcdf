import { expect, test } from 'vitest'
import { captionLines } from './captionLines'

/** Words of 200 ms, each right after the one before; a dash is a pause of half a second. */
function spoken(sentence: string) {
  let endMs = 0
  return sentence.split(' ').flatMap(text => {
    if (text === '–') endMs += 500
    return text === '–' ? [] : [{ text, startMs: endMs, endMs: (endMs += 200) }]
  })
}

test.each([
  ['so – this is it', ['so', 'this is it']],
  [
    'there is a long sentence here that nobody could read at a glance without it being cut',
    ['there is a long sentence here', 'that nobody could read at a', 'glance without it being cut'],
  ],
])('%s', (sentence, lines) => {
  const captions = captionLines(spoken(sentence), Infinity)
  expect(captions.map(({ text }) => text)).toEqual(lines)
  captions.forEach((line, index) => {
    expect(line.startMs).toBe(line.words[0]?.startMs)
    expect(line.endMs).toBeLessThanOrEqual(captions[index + 1]?.startMs ?? Infinity)
  })
})
