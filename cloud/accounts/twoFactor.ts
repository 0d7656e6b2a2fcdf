/*
 * Lets a signed-in account add, confirm, choose and remove its second factors. The app and the
 * phone take two requests: setup stores the factor as unconfirmed, and verify stores it again as
 * confirmed once a code has shown that the person can receive or produce one. The last argument of
 * setFactor carries that state. The routes take the account from caller and not from the body, so
 * a request changes only its own account.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { digitCode } from '../secrets'
import { type App, fields, oneOf, text } from '../shapes'
import { keepCode, normalised, useCode, wrongCode } from './codes'
import { accountById, noPassword } from './records'
import { defaultFactor, factorsOf, methods, pendingFactor, setFactor } from './secondFactors'
import { acceptedStep, newTotpSecret, totpAddress } from './totp'

const code = fields({ code: text({ max: 100 }) })
const method = fields({ method: oneOf(...methods) })

/** Setting up the second step of signing in. */
export function twoFactorRoutes(app: App, cloud: Cloud): void {
  app.get('/auth/mfa/status', ({ caller }) => {
    const account = accountById(cloud, caller.accountId)
    const availableMethods = factorsOf(cloud, caller.accountId)
    return {
      data: {
        enabled: availableMethods.length > 0,
        availableMethods,
        defaultMethod: account ? defaultFactor(account, availableMethods) : null,
      },
    }
  })

  /** Alone, the second step would keep out only its owner. */
  const needPassword = (accountId: string) => {
    if (accountById(cloud, accountId)?.passwordHash === noPassword)
      throw new Refusal(422, 'Set a password first. Two-factor adds a step to it.')
  }

  app.post('/auth/mfa/setup-totp', ({ caller }) => {
    needPassword(caller.accountId)
    const secret = newTotpSecret()
    // Unconfirmed for now, so sign-in doesn't ask for it and a failed setup can't lock the person
    // out.
    setFactor(cloud, caller.accountId, 'totp', secret, false)
    const email = accountById(cloud, caller.accountId)?.email ?? ''
    return { data: { secret, otpAuthUrl: totpAddress(secret, email) } }
  })

  app.post('/auth/mfa/verify-totp', { schema: { body: code } }, ({ caller, body }) => {
    const secret = pendingFactor(cloud, caller.accountId, 'totp')
    // The 0 means that no earlier step counts as used, which leaves only the clock allowance: at
    // 90,000 ms, step 3, the codes of steps 2, 3 and 4 pass.
    if (acceptedStep(secret, body.code.trim(), cloud.now(), 0) === null) throw wrongCode()
    setFactor(cloud, caller.accountId, 'totp', secret, true)
    return { ok: true }
  })

  app.post(
    '/auth/mfa/setup-sms',
    { schema: { body: fields({ phone: text({ max: 40 }) }) } },
    ({ caller, body }) => {
      needPassword(caller.accountId)
      const phone = body.phone.trim()
      // A digit, after an optional plus, and at least five more digits or separators: '+64 21 123
      // 4567' passes, '12345' is one short.
      if (!/^\+?[0-9][0-9 ().-]{5,}$/.test(phone))
        throw new Refusal(422, 'That doesn’t look like a phone number.')
      const confirmation = digitCode()
      setFactor(cloud, caller.accountId, 'sms', phone, false)
      keepCode(cloud, caller.accountId, 'confirm-phone', confirmation)
      cloud.outbox.send(phone, 'Confirm your phone', `Enter ${confirmation} to get sign-in codes here.`)
      return { ok: true }
    },
  )

  app.post('/auth/mfa/verify-sms', { schema: { body: code } }, ({ caller, body }) => {
    // The number comes from the pending setup and not from this request, so a caller can't swap in
    // another one along with the code.
    const phone = pendingFactor(cloud, caller.accountId, 'sms')
    useCode(cloud, caller.accountId, 'confirm-phone', normalised(body.code))
    setFactor(cloud, caller.accountId, 'sms', phone, true)
    return { ok: true }
  })

  app.post('/auth/mfa/setup-email', ({ caller }) => {
    needPassword(caller.accountId)
    // Confirmed at once, without a code: signing in with a password already requires a confirmed
    // address.
    setFactor(cloud, caller.accountId, 'email', '', true)
    return { ok: true }
  })

  app.post('/auth/mfa/set-default', { schema: { body: method } }, ({ caller, body }) => {
    if (!factorsOf(cloud, caller.accountId).includes(body.method))
      throw new Refusal(422, 'Set that method up first.')
    cloud.db.run('UPDATE accounts SET defaultMethod = ? WHERE id = ?', body.method, caller.accountId)
    return { ok: true }
  })

  app.post('/auth/mfa/disable', { schema: { body: method } }, ({ caller, body }) => {
    // Both changes belong together, or the default could name a method that is gone. The second
    // touches only a matching default: disabling sms leaves a default of totp alone.
    cloud.db.atOnce(() => {
      cloud.db.run(
        'DELETE FROM secondFactors WHERE accountId = ? AND method = ?',
        caller.accountId,
        body.method,
      )
      cloud.db.run(
        'UPDATE accounts SET defaultMethod = NULL WHERE id = ? AND defaultMethod = ?',
        caller.accountId,
        body.method,
      )
    })
    return { ok: true }
  })

  app.post('/auth/mfa/cancel-setup', ({ caller }) => {
    // Covers unfinished setups of every method at once; confirmed ones stay.
    cloud.db.run('DELETE FROM secondFactors WHERE accountId = ? AND confirmed = 0', caller.accountId)
    return { ok: true }
  })
}
