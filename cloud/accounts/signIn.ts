/*
 * Serves the routes that lead to a session, renew it or end it. Login checks the password, then
 * whether the address is confirmed, then whether a second factor is set up; only when nothing is
 * left to ask does signedIn open a session. Otherwise the answer says what is missing, and
 * verify-email or verify-mfa finishes the job. Mailed codes are kept under a purpose such as
 * 'reset-password', and useCode must be given the same one.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { hashPassword, letterCode, passwordMatches, randomToken } from '../secrets'
import { type App, fields, oneOf, text } from '../shapes'
import { announceEndings, callerOf, endSession, noteSignIn, renewSession, signedIn } from './sessions'
import { staleCode, keepCode, normalised, useCode } from './codes'
import { deviceOf } from './device'
import { isPasswordOf } from './passwords'
import { forgiveTries } from './tries'
import { type AccountRow, accountByEmail, addAccount } from './records'
import {
  answerChallenge,
  challenge,
  defaultFactor,
  factorsOf,
  methods,
  sendFactorCode,
} from './secondFactors'
import { bearerOf } from '../access'

const email = text({ min: 3, max: 254 })
/**
 * Has no minimum of 8 here, since login shares it: a short wrong password gets the ordinary
 * refusal there, and checkNewPassword judges new ones.
 */
const password = text({ max: 1000 })
const code = text({ max: 100 })
const name = text({ max: 100 })

/** Signing in, signing up and the codes that go with them. */
export function signInRoutes(app: App, cloud: Cloud): void {
  // The promise is kept without waiting, as this function is not async. Logins await the same one,
  // so the hash is made once.
  const noAccount = hashPassword(randomToken()) // so that an unknown address takes as long as a wrong password

  app.post('/auth/login', { schema: { body: fields({ email, password }) } }, async request => {
    const { body } = request
    const device = deviceOf(request)
    const account = accountByEmail(cloud, body.email)
    const isRight = account
      ? await isPasswordOf(cloud, account, body.password, device)
      : await passwordMatches(body.password, await noAccount)
    if (!account || !isRight) {
      throw new Refusal(422, 'That email and password don’t match.')
    }
    // Comes after the password check, so this answer and its mail go only to someone who gave the
    // right password.
    if (!account.emailConfirmed) {
      sendConfirmation(cloud, account)
      return { emailNotVerified: true }
    }
    const availableMethods = factorsOf(cloud, account.id)
    const defaultMethod = defaultFactor(account, availableMethods)
    // Without a default method there is no second step, and the password is enough.
    if (!defaultMethod) return signedIn(cloud, account, device)
    const mfaToken = challenge(cloud, account, defaultMethod)
    return { requiresMfa: true, mfaToken, defaultMethod, availableMethods }
  })

  app.post('/auth/verify-mfa', { schema: { body: fields({ email, code, mfaToken: text() }) } }, request => {
    const { body } = request
    const account = accountByEmail(cloud, body.email)
    if (!account) throw staleCode()
    // Whatever answerChallenge throws is noted in the sign-in history and passed on unchanged, so
    // the caller still gets its status and message.
    try {
      answerChallenge(cloud, account, body.mfaToken, body.code)
    } catch (error) {
      noteSignIn(cloud, account.id, 'mfa_failed', deviceOf(request))
      throw error
    }
    return signedIn(cloud, account, deviceOf(request))
  })

  app.post(
    '/auth/resend-mfa',
    { schema: { body: fields({ email, mfaToken: text(), method: oneOf(...methods) }) } },
    ({ body }) => {
      const account = accountByEmail(cloud, body.email)
      if (!account) throw staleCode()
      sendFactorCode(cloud, account, body.mfaToken, body.method)
      return { ok: true }
    },
  )

  app.post(
    '/auth/signup',
    {
      schema: {
        body: fields(
          { email, password, passwordConfirmation: password },
          { firstName: name, lastName: name },
        ),
      },
    },
    async ({ body }) => {
      const address = body.email.trim()
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address))
        throw new Refusal(422, 'That doesn’t look like an email address.')
      checkNewPassword(body.password, body.passwordConfirmation)
      // The slow hashing is awaited before the lookup. From there to addAccount nothing is
      // awaited, so no other request in this process can add the same address in between.
      const passwordHash = await hashPassword(body.password)
      const known = accountByEmail(cloud, address)
      if (known?.emailConfirmed)
        throw new Refusal(422, 'There is already an account with that email address.')
      // An address that nobody confirmed belongs to whoever can read its mail, so signing up again starts over.
      if (known) cloud.db.run('DELETE FROM accounts WHERE id = ?', known.id)
      const { firstName = null, lastName = null } = body
      const id = addAccount(cloud, {
        email: address,
        firstName,
        lastName,
        passwordHash,
        emailConfirmed: false,
      })
      sendConfirmation(cloud, { id, email: address })
      return { ok: true }
    },
  )

  app.post('/auth/verify-email', { schema: { body: fields({ email, code }) } }, request => {
    const { body } = request
    const account = accountByEmail(cloud, body.email)
    if (!account) throw staleCode()
    // Answers without tokens, because no code has been checked yet; signing in here would admit
    // anyone who knows the address.
    if (account.emailConfirmed) return { alreadyVerified: true }
    // Throws on a wrong code, so the address is confirmed and the session opened only with the
    // right one.
    useCode(cloud, account.id, 'confirm-email', normalised(body.code))
    cloud.db.run('UPDATE accounts SET emailConfirmed = 1 WHERE id = ?', account.id)
    return signedIn(cloud, account, deviceOf(request))
  })

  app.post('/auth/resend-verification', { schema: { body: fields({ email }) } }, ({ body }) => {
    const account = accountByEmail(cloud, body.email)
    // The answer is the same whether or not mail goes out, so it doesn't tell if the address is
    // known or already confirmed.
    if (account && !account.emailConfirmed) sendConfirmation(cloud, account)
    return { ok: true }
  })

  app.post('/auth/forgot-password', { schema: { body: fields({ email }) } }, ({ body }) => {
    const account = accountByEmail(cloud, body.email)
    if (account) {
      const reset = letterCode(8)
      keepCode(cloud, account.id, 'reset-password', reset)
      cloud.outbox.send(account.email, 'Reset your password', `Enter ${reset} to choose a new password.`)
    }
    return { ok: true } // the same for an unknown address, which is nobody's business
  })

  app.post(
    '/auth/reset-password',
    { schema: { body: fields({ email, code, password, passwordConfirmation: password }) } },
    async request => {
      const { body } = request
      // Checked before useCode, so a mistyped confirmation doesn't cost the person their code.
      checkNewPassword(body.password, body.passwordConfirmation)
      const account = accountByEmail(cloud, body.email)
      if (!account) throw staleCode()
      useCode(cloud, account.id, 'reset-password', body.code)
      const passwordHash = await hashPassword(body.password)
      // Also marks the address as confirmed, since the code was read from its mail. All sessions
      // go, this account's other devices included, and the person signs in anew with the new
      // password.
      cloud.db.atOnce(() => {
        cloud.db.run(
          'UPDATE accounts SET passwordHash = ?, emailConfirmed = 1 WHERE id = ?',
          passwordHash,
          account.id,
        )
        // Someone locked out by wrong passwords could otherwise not use the new one until the 15
        // minutes had passed.
        forgiveTries(cloud, account.id, 'password')
        announceEndings(cloud, account.id)
        cloud.db.run('DELETE FROM sessions WHERE accountId = ?', account.id)
        noteSignIn(cloud, account.id, 'password_reset', deviceOf(request))
      })
      return { ok: true }
    },
  )

  app.post('/auth/refresh', { schema: { body: fields({ refreshToken: text({ min: 1 }) }) } }, ({ body }) =>
    renewSession(cloud, body.refreshToken),
  )

  app.post('/auth/logout', request => {
    const caller = callerOf(cloud, bearerOf(request))
    // A token that no longer speaks for anyone is answered with ok as well: there is nothing left
    // to end.
    if (caller) endSession(cloud, caller.accountId, caller.sessionId)
    return { ok: true }
  })
}

/**
 * Returns nothing and throws on the first rule broken, so a short password with a wrong
 * confirmation is told about the length.
 */
export function checkNewPassword(password: string, confirmation: string): void {
  if (password.length < 8) throw new Refusal(422, 'Choose a password of at least 8 characters.')
  if (password !== confirmation) throw new Refusal(422, 'The two passwords don’t match.')
}

/**
 * Needs only id and email, so sign-up can call it for the account it just added without reading
 * the row back.
 */
function sendConfirmation(cloud: Cloud, account: Pick<AccountRow, 'id' | 'email'>): void {
  const confirmation = letterCode(6)
  keepCode(cloud, account.id, 'confirm-email', confirmation)
  cloud.outbox.send(account.email, 'Confirm your email', `Enter ${confirmation} to confirm your address.`)
}
