/*
 * Checks with a real image which copy of a photo the stage gets while a larger one is still being
 * made.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { releasePhotoCopies } from '../../services/photoCopies'
import { stagePhoto } from './stagePhoto'

test('a photo that is zoomed stays as sharp as it was until a larger copy is there', async () => {
  const canvas = new OffscreenCanvas(8000, 10)
  canvas.getContext('2d')
  const url = URL.createObjectURL(await canvas.convertToBlob())
  onTestFinished(releasePhotoCopies)
  const whenSharp = async (longerSide: number) => {
    await vi.waitFor(() => expect(stagePhoto(url, longerSide).isSharp).toBe(true))
    return stagePhoto(url, longerSide).address
  }
  await whenSharp(2000)
  const before = await whenSharp(4000)
  expect(stagePhoto(url, 5000)).toEqual({ address: before, isSharp: false })
  expect(await whenSharp(5000)).not.toBe(before)
})
