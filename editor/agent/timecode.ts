/** "m:ss.s", as tools write every time. */
export function timecode(ms: number): string {
  const tenths = Math.round(Math.max(0, ms) / 100)
  const seconds = ((tenths % 600) / 10).toFixed(1).padStart(4, '0')
  return `${Math.floor(tenths / 600)}:${seconds}`
}
