import { expect, test, vi } from 'vitest'
import { exportedCaptions } from './exportedCaptions'

const lines = [
  { startMs: 0, endMs: 900, text: 'Hello' },
  { startMs: 900, endMs: 2000, text: 'friend' },
]

test('one file for each language and format, in the order of the table and of the choosing', async () => {
  const translate = vi.fn().mockResolvedValue({ es: ['Hola'], ja: ['やあ', '友よ'] })
  const { files, shortfall } = await exportedCaptions(lines, ['txt', 'srt'], ['ja', 'es'], translate)
  // Chosen as `ja`, `es`, but asked for in the order of the language table; the formats keep the
  // order in which they were chosen.
  expect(translate.mock.lastCall?.[1].map(({ code }: { code: string }) => code)).toEqual(['es', 'ja'])
  expect(files.map(({ name }) => name)).toEqual(
    ['original', 'es', 'ja'].flatMap(code => [`captions.${code}.txt`, `captions.${code}.srt`]),
  )
  // The original takes the first two places, so index 2 is the Spanish text file.
  expect(files[2]?.content).toBe('Hola\nfriend\n') // what has no translation keeps its words
  expect(shortfall).toBe('Only 1 of 2 lines came back in Spanish.')
})

test('no file is missing without a word', async () => {
  const answering = (answer: Record<string, string[]> | null) =>
    exportedCaptions(lines, ['srt'], ['es', 'ja'], () => Promise.resolve(answer))
  await expect(answering(null)).rejects.toThrow('Translation failed — try again.')
  // One language without any lines fails the whole export, although Spanish is complete, and the
  // error names it.
  await expect(answering({ es: ['Hola', 'amigo'], ja: [] })).rejects.toThrow('Japanese')
})
