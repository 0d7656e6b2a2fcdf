import { clamp } from '../../model/numbers'

const HD_PIXELS = 1920 * 1080

/** Decoded frames that one open input holds at full HD. */
const INPUT_MIB = 12.9

/** How many inputs one step of a render can open at once without running this machine out of memory. */
export function chunkInputBudget(
  { memoryMiB }: { memoryMiB: number },
  width: number,
  height: number,
): number {
  const size = Math.max(1, width * height) / HD_PIXELS
  const most = clamp(Math.round(240 / size), 8, 40)
  const roomMiB = Math.max(0, memoryMiB - 2048) * 0.65 - 1450
  return Math.max(8, Math.min(most, Math.floor(roomMiB / (INPUT_MIB * size))))
}
