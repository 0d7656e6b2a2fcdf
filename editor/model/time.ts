/** A short length in seconds and tenths: "2.5s". */
export const lengthLabel = (ms: number) => `${(ms / 1000).toFixed(1)}s`

/** A length that an edit sets exactly, in seconds and hundredths: "2.53s". */
export const exactLengthLabel = (ms: number) => `${(ms / 1000).toFixed(2)}s`

/** "m:ss.s", to the nearest tenth: "0:05.3", "12:00.0". */
export function timecode(ms: number): string {
  const tenths = Math.round(Math.max(0, ms) / 100)
  const seconds = ((tenths % 600) / 10).toFixed(1).padStart(4, '0')
  return `${Math.floor(tenths / 600)}:${seconds}`
}

/** Minutes, seconds and tenths, cut down and never rounded up: "01:01.2". */
export function clockLabel(ms: number): string {
  const tenths = Math.max(0, Math.floor(ms / 100))
  const seconds = Math.floor(tenths / 10)
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}.${tenths % 10}`
}
