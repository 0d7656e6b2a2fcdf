/** Minutes and seconds; minutes go on past 59. */
export function recordingClock(elapsedMs: number): string {
  const seconds = Math.floor(elapsedMs / 1000)
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`
}
