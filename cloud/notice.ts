import type { OpenedDatabase } from './openDatabase'

export interface Notice {
  /** A notice that was dismissed stays away until another id comes. */
  id: string
  level: 'error' | 'warning' | 'info'
  title: string
  message: string
  dismissible: boolean
}

export function noticeOf({ keptAs, copyFromMs }: NonNullable<OpenedDatabase['damage']>): Notice {
  const taken =
    copyFromMs === null
      ? 'There was no copy of it, so the cloud of this computer starts empty. Your projects are also kept on this device.'
      : `The copy of ${new Date(copyFromMs).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })} has taken its place.`
  return {
    id: keptAs,
    level: 'warning',
    title: 'Cloud data restored',
    message: `The list of your cloud files was damaged. ${taken} The damaged one is kept as ${keptAs}.`,
    dismissible: true,
  }
}
