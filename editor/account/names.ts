import type { AccountProfile } from './accountApi'

export const fullNameOf = (user: AccountProfile | null): string =>
  [user?.firstName, user?.lastName].filter(Boolean).join(' ').trim()

/** Of the first two words of a name or address. */
export function initialsOf(user: AccountProfile | null): string {
  const words = (fullNameOf(user) || user?.email || '?').split(/[\s@.]+/).filter(Boolean)
  const [first = '?', second = ''] = words.map(word => Array.from(word)[0] ?? '')
  return (first + second).toUpperCase()
}
