import { expect, test } from 'vitest'
import { makeFootage } from '../../preview/testing/stage'
import { probeSourceSize } from '../prepare/probeSources'
import { probeMediaMetadata } from './probeMediaMetadata'

test('tells the length, size and colours of a film, and nothing of what is none', async () => {
  const film = await makeFootage({ seconds: 2 })
  expect(await probeMediaMetadata(film, 'video/mp4')).toEqual({ durationMs: 2000, width: 640, height: 360 })
  const sound = await probeMediaMetadata(film, 'audio/mp4')
  expect([sound?.width, Math.round((sound?.durationMs ?? 0) / 100)]).toEqual([undefined, 20])
  expect(await probeMediaMetadata('data:video/mp4,nothing')).toBeNull()
  // Untagged films of standard definition are read in its colours.
  expect(await probeSourceSize(film, false)).toEqual({ w: 640, h: 360, matrix: 'bt601' })
})
