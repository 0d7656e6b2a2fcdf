/*
 * Compares a password with the account's hash and records failures and lockouts in the sign-in
 * history.
 */
import type { Cloud } from '../cloud'
import { passwordMatches } from '../secrets'
import type { Device } from './device'
import type { AccountRow } from './records'
import { noteSignIn } from './sessions'
import { countTry, forgiveTries } from './tries'

/** Judges a password wherever one is asked for; throws when too many were wrong. */
export async function isPasswordOf(
  cloud: Cloud,
  { id, passwordHash }: AccountRow,
  given: string,
  device: Device,
): Promise<boolean> {
  try {
    // Counted before the slow comparison, so guesses sent at the same time count too. A right
    // password clears the count.
    countTry(cloud, id, 'password')
  } catch (error) {
    noteSignIn(cloud, id, 'login_locked', device)
    throw error
  }
  const isRight = await passwordMatches(given, passwordHash)
  if (isRight) forgiveTries(cloud, id, 'password')
  else noteSignIn(cloud, id, 'login_failed', device)
  return isRight
}
