/*
 * Turns a record of damage to the database into a notice for the user, worded by what took the
 * place of the damaged one.
 */
import type { Damage } from './openDatabase'

export interface Notice {
  /** A notice that was dismissed stays away until another id comes. */
  id: string
  level: 'error' | 'warning' | 'info'
  title: string
  message: string
  dismissible: boolean
}

const keptHere = 'Your projects are also kept on this device.'

/**
 * The name of the kept file serves as the id, so dismissing this notice doesn't hide one about
 * damage kept under another name.
 */
export function noticeOf(damage: Damage): Notice {
  return {
    id: damage.keptAs,
    level: 'warning',
    title: 'Cloud data restored',
    message: `${whatHappened(damage)} The damaged one is kept as ${damage.keptAs}.`,
    dismissible: true,
  }
}

function whatHappened(damage: Damage): string {
  const list = 'The list of your cloud files was damaged.'
  if (damage.place === 'copy') {
    const from = new Date(damage.copyFromMs)
    // The time is told in the time zone of the process.
    const when = from.toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })
    return `${list} The copy of ${when} has taken its place.`
  }
  if (damage.place === 'nothing') {
    return `${list} There was no copy of it, so the cloud of this computer starts empty. ${keptHere}`
  }
  // Reached for every place other than a copy or nothing.
  return `${list} It is as it was before its last changes: files and folders from just before may be missing. ${keptHere}`
}
