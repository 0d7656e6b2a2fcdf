/*
 * Handles the second step of signing in, by authenticator app, text message or mail. `setFactor`
 * stores a method as pending or confirmed, and only confirmed ones count for signing in.
 * `challenge` hands out a token and sends a code where the method needs one; `answerChallenge`
 * takes both back and deletes the challenge. Token and code are stored only as digest and
 * signature, so neither can be read from the database.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { digestOf, digitCode, letterCode, randomToken } from '../secrets'
import { normalised, staleCode, wrongCode } from './codes'
import type { AccountRow } from './records'
import { acceptedStep } from './totp'
import { countTry, forgiveTries } from './tries'

/**
 * The order matters: `factorsOf` keeps it, and `defaultFactor` falls back on the first one
 * available.
 */
export const methods = ['totp', 'sms', 'email'] as const
export type Method = (typeof methods)[number]

const challengeMs = 15 * 60_000
const mostAttempts = 5

interface FactorRow {
  method: Method
  /**
   * For `sms` this is the number that codes go to, for `totp` the secret shared with the app.
   */
  secret: string
  /**
   * The time step of the last app code accepted, handed to `acceptedStep` with the next one.
   */
  lastStep: number
}

interface ChallengeRow {
  accountId: string
  /**
   * Null until a code is sent, which for `totp` never happens.
   */
  codeHash: string | null
  attempts: number
}

export function factorsOf(cloud: Cloud, accountId: string): Method[] {
  const rows = cloud.db.all<FactorRow>(
    'SELECT method FROM secondFactors WHERE accountId = ? AND confirmed = 1',
    accountId,
  )
  return methods.filter(method => rows.some(row => row.method === method))
}

/**
 * The chosen default may no longer be set up: with `sms` as default and only `totp` and `email`
 * available, the answer is `totp`. Null means there is no second step.
 */
export function defaultFactor(account: AccountRow, available: Method[]): Method | null {
  return available.find(method => method === account.defaultMethod) ?? available[0] ?? null
}

/** Replaces what is set up or pending for a method; the first method set up becomes the default. */
export function setFactor(
  cloud: Cloud,
  accountId: string,
  method: Method,
  secret: string,
  confirmed: boolean,
) {
  cloud.db.atOnce(() => {
    // `confirmed <= 0` removes only a pending setup, so a working method survives while its
    // replacement is being tried; `confirmed <= 1` removes both.
    cloud.db.run(
      'DELETE FROM secondFactors WHERE accountId = ? AND method = ? AND confirmed <= ?',
      accountId,
      method,
      Number(confirmed),
    )
    cloud.db.insert('secondFactors', { accountId, method, secret, confirmed: Number(confirmed) })
    if (confirmed)
      cloud.db.run(
        'UPDATE accounts SET defaultMethod = coalesce(defaultMethod, ?) WHERE id = ?',
        method,
        accountId,
      )
  })
}

export function pendingFactor(cloud: Cloud, accountId: string, method: Method): string {
  const pending = factor(cloud, accountId, method, false)
  if (!pending) throw new Refusal(422, 'That setup has ended. Start it again.')
  return pending.secret
}

function factor(cloud: Cloud, accountId: string, method: Method, confirmed: boolean): FactorRow | undefined {
  return cloud.db.get(
    'SELECT * FROM secondFactors WHERE accountId = ? AND method = ? AND confirmed = ?',
    accountId,
    method,
    Number(confirmed),
  )
}

/** The second step of a sign-in: answers the token that goes with the code. */
export function challenge(cloud: Cloud, account: AccountRow, method: Method): string {
  const token = randomToken()
  cloud.db.insert('challenges', {
    tokenHash: digestOf(token),
    accountId: account.id,
    expiresAt: cloud.now() + challengeMs,
  })
  sendFactorCode(cloud, account, token, method)
  return token
}

export function sendFactorCode(cloud: Cloud, account: AccountRow, token: string, method: Method): void {
  // Called for its refusal: no code goes out for a token that has expired, is used up or belongs
  // to another account.
  openChallenge(cloud, account, token)
  const set = factor(cloud, account.id, method, true)
  if (!set) throw new Refusal(422, 'That way of signing in is not set up on this account.')
  if (method === 'totp') return
  const code = method === 'sms' ? digitCode() : letterCode(8)
  // A new code overwrites the one before, but the challenge keeps its expiry and its count of
  // wrong answers, so asking again wins no extra tries.
  cloud.db.run(
    'UPDATE challenges SET codeHash = ? WHERE tokenHash = ?',
    cloud.signer.sign('factor', token, code),
    digestOf(token),
  )
  const to = method === 'sms' ? set.secret : account.email
  cloud.outbox.send(to, 'Your sign-in code', `Enter ${code} to finish signing in to Tovu-Mallo.`)
}

/** Ends the challenge with the right code, sent or shown by the authenticator app; throws for any other. */
export function answerChallenge(cloud: Cloud, account: AccountRow, token: string, given: string): void {
  const { codeHash } = openChallenge(cloud, account, token)
  // Counts per account on top of the challenge's own limit, so that opening new challenges doesn't
  // start the count afresh.
  countTry(cloud, account.id, 'factor')
  const code = normalised(given)
  // The token is part of the signature, so a code works only with the challenge it was sent for.
  const wasSent = codeHash !== null && cloud.signer.holds(codeHash, 'factor', token, code)
  // A code from the app is accepted as well, even when another one was sent.
  if (!wasSent && !isAppCode(cloud, account.id, code)) {
    cloud.db.run('UPDATE challenges SET attempts = attempts + 1 WHERE tokenHash = ?', digestOf(token))
    throw wrongCode()
  }
  forgiveTries(cloud, account.id, 'factor')
  cloud.db.run('DELETE FROM challenges WHERE tokenHash = ?', digestOf(token))
}

function isAppCode(cloud: Cloud, accountId: string, code: string): boolean {
  const app = factor(cloud, accountId, 'totp', true)
  const step = app && acceptedStep(app.secret, code, cloud.now(), app.lastStep)
  if (!step) return false
  // Remembers the step so that the next code is judged against it.
  cloud.db.run(
    `UPDATE secondFactors SET lastStep = ? WHERE accountId = ? AND method = 'totp' AND confirmed = 1`,
    step,
    accountId,
  )
  return true
}

function openChallenge(cloud: Cloud, account: AccountRow, token: string): ChallengeRow {
  // Expired, used up, unknown and someone else's all get the same answer. With a limit of 5, the
  // fifth wrong code closes the challenge.
  const found = cloud.db.get<ChallengeRow>(
    'SELECT * FROM challenges WHERE tokenHash = ? AND accountId = ? AND expiresAt > ? AND attempts < ?',
    digestOf(token),
    account.id,
    cloud.now(),
    mostAttempts,
  )
  if (!found) throw staleCode()
  return found
}
