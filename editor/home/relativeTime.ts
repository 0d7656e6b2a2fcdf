import { countText } from '../model/countText'

const dayAndMonth = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short' })

/** How long ago, as people say it; a date from a week on. */
export function relativeTimeLabel(atMs: number, nowMs = Date.now()): string {
  const minutes = Math.round((nowMs - atMs) / 60_000)
  if (!Number.isFinite(minutes)) return ''
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${countText(hours, 'hour')} ago`
  const days = Math.round(hours / 24)
  if (days < 7) return `${countText(days, 'day')} ago`
  return dayAndMonth.format(atMs)
}
