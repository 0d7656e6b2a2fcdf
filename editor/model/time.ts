/** A short length in seconds and tenths: "2.5s". */
export const lengthLabel = (ms: number) => `${(ms / 1000).toFixed(1)}s`

/** Minutes, seconds and tenths, cut down and never rounded up: "01:01.2". */
export function clockLabel(ms: number): string {
  const tenths = Math.max(0, Math.floor(ms / 100))
  const seconds = Math.floor(tenths / 10)
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}.${tenths % 10}`
}
