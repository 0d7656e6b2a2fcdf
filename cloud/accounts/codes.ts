/*
 * Keeps short codes that prove someone received a message, and accepts each of them once.
 * `keepCode` stores a signature instead of the code; `useCode` signs what was typed in the same
 * way and deletes the row on success.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { countTry, forgiveTries } from './tries'

const codeMs = 15 * 60_000
const mostAttempts = 5

type CodePurpose = 'confirm-email' | 'reset-password' | 'confirm-phone'

interface CodeRow {
  codeHash: string | null
  attempts: number
  expiresAt: number
}

/** Keeps a code for one purpose of one account; an earlier one for the same purpose stops working. */
export function keepCode(cloud: Cloud, accountId: string, purpose: CodePurpose, code: string): void {
  cloud.db.run(
    `INSERT OR REPLACE INTO codes (accountId, purpose, codeHash, expiresAt) VALUES (?, ?, ?, ?)`,
    accountId,
    purpose,
    cloud.signer.sign(purpose, accountId, code),
    cloud.now() + codeMs,
  )
}

/** Accepts the right code once; refuses any other, and after a few tries every one. */
export function useCode(cloud: Cloud, accountId: string, purpose: CodePurpose, given: string): void {
  const code = cloud.db.get<CodeRow>(
    'SELECT * FROM codes WHERE accountId = ? AND purpose = ?',
    accountId,
    purpose,
  )
  // A code ends at the very moment of `expiresAt`. After five wrong answers even the right one is
  // refused; such stale codes don't count as a try.
  if (!code || code.expiresAt <= cloud.now() || code.attempts >= mostAttempts) throw staleCode()
  countTry(cloud, accountId, 'code')
  // The signature covers purpose and account, so a code can't be used for another of either.
  if (!cloud.signer.holds(code.codeHash ?? '', purpose, accountId, normalised(given))) {
    cloud.db.run(
      'UPDATE codes SET attempts = attempts + 1 WHERE accountId = ? AND purpose = ?',
      accountId,
      purpose,
    )
    throw wrongCode()
  }
  forgiveTries(cloud, accountId, 'code')
  cloud.db.run('DELETE FROM codes WHERE accountId = ? AND purpose = ?', accountId, purpose)
}

/**
 * Only what was typed passes through here, so codes handed to `keepCode` must already be in
 * capitals.
 */
export const normalised = (code: string): string => code.trim().toUpperCase()

export const wrongCode = () => new Refusal(422, 'That code is not right. Check it and try again.')

export const staleCode = () => new Refusal(422, 'That code no longer works. Ask for a new one.')
