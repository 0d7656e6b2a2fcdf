/*
 * Feeds `photoProfile` a handmade buffer that it recognises as a profile but finds no curve in.
 */
import { expect, test } from 'vitest'
import { photoProfile } from './photoProfile'

test('a profile that claims billions of parts is given up at once', async () => {
  const profile = new DataView(new ArrayBuffer(4000))
  for (const [i, letter] of [...'acsp'].entries()) profile.setUint8(36 + i, letter.charCodeAt(0))
  // The hundred entries that are read end at byte 1332, well inside the buffer.
  profile.setUint32(128, 2 ** 32 - 1)
  expect(await photoProfile(profile.buffer)).toBeUndefined()
})
