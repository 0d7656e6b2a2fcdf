/*
 * Turns a pause of the render into one sentence for the user, chosen by its code; for a full disk
 * the sentence also names a rounded amount of space to free.
 */
import type { PauseInfo } from './renderState'

/** Why the render stands still, and what makes it go on. */
export function pauseText(info: PauseInfo | null): string {
  if (!info) return ''
  const { code, detail, needBytes } = info
  switch (code) {
    case 'disk-full':
      return `Your disk is full — free up ${neededSpace(needBytes)} and the render will carry on by itself.`
    case 'source-missing': {
      const file = detail ? ` (${detail})` : ''
      return `A source file is missing${file} — plug the drive back in or put the file back and the render will carry on.`
    }
    case 'network':
      return 'Waiting for the connection to come back…'
    case 'user':
      return 'Paused — nothing is lost.'
    default:
      return detail || 'Paused — nothing is lost.'
  }
}

function neededSpace(bytes = 0): string {
  // Written as a negation so that NaN ends up here too.
  if (!(bytes > 0)) return 'some space'
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`
  // Rounds up: 1,200,000 bytes become 2 MB, a single byte 1 KB.
  return bytes >= 1e6 ? `${Math.ceil(bytes / 1e6)} MB` : `${Math.ceil(bytes / 1e3)} KB`
}
