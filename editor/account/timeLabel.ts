/**
 * Words a moment by its age, measured against a current time that the caller may pass in.
 */
const minuteMs = 60_000
const hourMs = 60 * minuteMs

/** "just now", "5 min ago", "3h ago", else the date and time. */
export function timeLabel(time: string | null | undefined, nowMs = Date.now()): string {
  // A missing time becomes an empty string, which parses to NaN like any other unreadable text.
  const atMs = Date.parse(time ?? '')
  if (Number.isNaN(atMs)) return '—'
  // Negative for a moment ahead, which fails all three age checks and is written as a date.
  const ageMs = nowMs - atMs
  if (ageMs >= 0 && ageMs < minuteMs) return 'just now'
  if (ageMs >= 0 && ageMs < hourMs) return `${Math.round(ageMs / minuteMs)} min ago`
  if (ageMs >= 0 && ageMs < 24 * hourMs) return `${Math.round(ageMs / hourMs)}h ago`
  const isThisYear = new Date(atMs).getFullYear() === new Date(nowMs).getFullYear()
  return new Date(atMs).toLocaleString(undefined, {
    day: 'numeric',
    month: 'short',
    year: isThisYear ? undefined : 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })
}
