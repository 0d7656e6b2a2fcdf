/*
 * Writes the same words in seven encodings and expects the same string from each, without any mark
 * left at its start.
 */
import { expect, test } from 'vitest'
import { plainText } from './plainText'

/**
 * Node.js writes UTF-16 with the low byte first, so each pair is swapped.
 */
const big = (text: string) => Buffer.from(text, 'utf16le').swap16()

test.each([
  ['UTF-8', Buffer.from('Größe – 1')],
  ['UTF-8 with its mark', Buffer.from('\uFEFFGröße – 1')],
  ['UTF-16', Buffer.from('\uFEFFGröße – 1', 'utf16le')],
  ['UTF-16 without its mark', Buffer.from('Größe – 1', 'utf16le')],
  ['UTF-16, the high byte first', big('\uFEFFGröße – 1')],
  ['UTF-16 without its mark, the high byte first', big('Größe – 1')],
  ['Windows-1252', Buffer.from('Gr\xf6\xdfe \x96 1', 'latin1')],
])('text in %s is read', (_, bytes) => {
  expect(plainText(bytes)).toBe('Größe – 1')
})
