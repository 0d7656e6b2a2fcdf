/*
 * Drives the sign-in, token and two-factor routes through requests to a test cloud and checks the
 * answers they give. Each test that needs a cloud makes its own, moves its clock with wait and
 * reads sent codes with codeFor, so expiry and lockouts are tested without real waiting. Most
 * steps depend on the ones before them, since tries, codes and sessions pile up within a test. The
 * last test needs no cloud and checks only the code calculation.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { password, testCloud } from '../testing/testCloud'
import { totpCode, totpStep } from './totp'

test('a new account confirms its address before it can sign in, and keeps no readable password', async () => {
  const cloud = await testCloud()
  const email = 'ann@example.com'
  const form = { firstName: 'Ann', lastName: null, email, password, passwordConfirmation: password }
  expect((await cloud.send('POST', '/auth/signup', { ...form, passwordConfirmation: 'other' })).status).toBe(
    422,
  )
  expect((await cloud.send('POST', '/auth/signup', form)).status).toBe(200)
  // The right password opens no session yet. This login also mails a second confirmation code,
  // after the one from signing up.
  expect((await cloud.send('POST', '/auth/login', { email, password })).body).toEqual({
    emailNotVerified: true,
  })
  expect((await cloud.send('POST', '/auth/verify-email', { email, code: 'AAAAAA' })).status).toBe(422)

  const code = cloud.codeFor(email)
  expect(code).toMatch(/^[A-Z0-9]{6}$/)
  const confirmed = await cloud.send('POST', '/auth/verify-email', { email, code })
  expect(confirmed.body).toMatchObject({ user: { email, firstName: 'Ann' }, organizations: [] })
  // The address is confirmed by now, so the route answers without looking at the code and hands
  // out no tokens.
  const again = await cloud.send('POST', '/auth/verify-email', { email, code })
  expect(again.body.accessToken).toBeUndefined()

  // Capitals and outer spaces in the address must not keep the account from being found.
  const { body } = await cloud.send('POST', '/auth/login', { email: ' ANN@example.com ', password })
  expect((await cloud.send('GET', '/account/profile', undefined, body.accessToken)).body.data.email).toBe(
    email,
  )
  // The prefix takes in cloud.db and any file beside it with the same start, as a database may
  // hold recent writes in a side file. latin1 turns each byte into one character, so a plain ASCII
  // secret would be found even among binary data.
  const stored = readdirSync(cloud.folder)
    .filter(name => name.startsWith('cloud.db'))
    .map(name => readFileSync(join(cloud.folder, name), 'latin1'))
    .join()
  for (const secret of [password, body.refreshToken]) expect(stored).not.toContain(secret)
})

test('refresh tokens rotate; one whose answer was lost still works, a copied one ends the session', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  const refresh = (refreshToken: string) => cloud.send('POST', '/auth/refresh', { refreshToken })

  await refresh(ann.refreshToken) // this answer never arrives
  // Works although the token is spent, because the successor in the lost answer was never
  // exchanged.
  const second = (await refresh(ann.refreshToken)).body
  expect(second.refreshToken).not.toBe(ann.refreshToken)
  // Exchanging the second token proves that its answer arrived, and from here on ann's first token
  // counts as a copy.
  const third = (await refresh(second.refreshToken)).body
  expect((await cloud.send('GET', '/organizations', undefined, third.accessToken)).status).toBe(200)

  // This reuse deletes the session, so the newest refresh token and its access token, both good
  // until now, fail in the next two checks.
  expect((await refresh(ann.refreshToken)).status).toBe(401)
  expect((await refresh(third.refreshToken)).status).toBe(401)
  expect((await cloud.send('GET', '/organizations', undefined, third.accessToken)).status).toBe(401)
})

test('access tokens end after half an hour, at sign-out, and can’t be altered', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  const ask = async (token: string) => (await cloud.send('GET', '/organizations', undefined, token)).status
  const [session, expires, signature] = ann.accessToken.split('.')
  // One millisecond more with the old signature: the expiry is covered by the signature, so the
  // token is refused.
  expect(await ask(`${session}.${Number(expires) + 1}.${signature}`)).toBe(401)
  // One minute past the access token's life. The session itself lasts far longer, so the refresh
  // token still works below.
  cloud.wait(31 * 60_000)
  expect(await ask(ann.accessToken)).toBe(401)
  const { accessToken, refreshToken } = (
    await cloud.send('POST', '/auth/refresh', { refreshToken: ann.refreshToken })
  ).body
  expect(await ask(accessToken)).toBe(200)
  // The access token has nearly its whole half hour left; it stops working because sign-out
  // deletes the session row.
  await cloud.send('POST', '/auth/logout', { refreshToken }, accessToken)
  expect(await ask(accessToken)).toBe(401)
})

test('a reset code sets a new password once and signs every device out', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  const { email } = ann
  // An unknown address gets the same 200 as a known one.
  expect((await cloud.send('POST', '/auth/forgot-password', { email: 'nobody@example.com' })).status).toBe(
    200,
  )
  await cloud.send('POST', '/auth/forgot-password', { email })
  const code = cloud.codeFor(email)
  expect(code).toHaveLength(8)
  const reset = { email, code, password: 'battery staple', passwordConfirmation: 'battery staple' }
  expect((await cloud.send('POST', '/auth/reset-password', reset)).status).toBe(200)
  // The same form a second time fails, since the code was used up by the first.
  expect((await cloud.send('POST', '/auth/reset-password', reset)).status).toBe(422)
  expect((await ann.send('GET', '/organizations')).status).toBe(401)
  expect((await cloud.send('POST', '/auth/login', { email, password })).status).toBe(422)
  expect((await cloud.send('POST', '/auth/login', { email, password: 'battery staple' })).status).toBe(200)
})

test('guessing ends: codes after five tries, passwords after ten until a while has passed', async () => {
  const cloud = await testCloud()
  const { email, send } = await cloud.person('ann')
  await cloud.send('POST', '/auth/forgot-password', { email })
  const reset = { email, password: 'battery staple', passwordConfirmation: 'battery staple' }
  // Five is well below the fifteen tries that an account has for sent codes, so the refusal of the
  // right code afterwards comes from the code itself, as 422 and not 429.
  for (let i = 0; i < 5; i++) await cloud.send('POST', '/auth/reset-password', { ...reset, code: 'AAAAAAAA' })
  const late = await cloud.send('POST', '/auth/reset-password', { ...reset, code: cloud.codeFor(email) })
  expect(late.status).toBe(422)

  // Ten wrong passwords fill the limit, so even the right one is then turned away with 429.
  for (let i = 0; i < 10; i++) await cloud.send('POST', '/auth/login', { email, password: 'wrong' })
  expect((await cloud.send('POST', '/auth/login', { email, password })).status).toBe(429)
  const history = (await send('GET', '/account/login-history?page=1&limit=10')).body
  // Ten failed logins and one locked one, which leaves one for the sign-in that gave ann her
  // session. The newest comes first.
  expect(history.meta.total).toBe(12)
  expect(history.data[0]).toMatchObject({ eventType: 'login_locked', success: false })
  // Past the 15 minutes over which tries are counted, so none of the earlier ones matter.
  cloud.wait(16 * 60_000)
  expect((await cloud.send('POST', '/auth/login', { email, password })).status).toBe(200)
})

test('tries are counted for the account before they are judged, wherever they are made', async () => {
  const cloud = await testCloud()
  const { email, send } = await cloud.person('ann')
  // Starts all tries together, so a count taken only after judging would let too many through.
  // Each answer must be 422, judged and wrong, or 429, not judged; the number judged is returned.
  const statuses = async (count: number, tryOnce: () => Promise<{ status: number }>) => {
    const answers = await Promise.all(Array.from({ length: count }, tryOnce))
    const judged = answers.filter(({ status }) => status === 422).length
    expect(answers.filter(({ status }) => status === 429)).toHaveLength(count - judged)
    return judged
  }
  expect(await statuses(40, () => cloud.send('POST', '/auth/login', { email, password: 'wrong' }))).toBe(10)
  cloud.wait(16 * 60_000)

  const chosen = { password: 'battery staple', passwordConfirmation: 'battery staple' }
  const change = (currentPassword: string) =>
    send('POST', '/account/change-password', { ...chosen, currentPassword })
  expect(await statuses(40, () => change('wrong'))).toBe(10)
  // The right password is refused too, because the limit is checked before the password is.
  expect((await change(password)).status).toBe(429)
  cloud.wait(16 * 60_000)
  expect((await cloud.send('POST', '/auth/login', { email, password })).status).toBe(200)

  // Each sign-in and each mail brings a new code, but no new tries.
  const { accessToken } = (await cloud.send('POST', '/auth/login', { email, password })).body
  // E-mail needs no confirming step, so the next login already asks for a second factor.
  await cloud.send('POST', '/auth/mfa/setup-email', {}, accessToken)
  const answers: number[] = []
  for (let i = 0; i < 12; i++) {
    const { mfaToken } = (await cloud.send('POST', '/auth/login', { email, password })).body
    const guess = { email, mfaToken, code: 'AAAAAAAA' }
    answers.push((await cloud.send('POST', '/auth/verify-mfa', guess)).status)
  }
  // Each guess had a new mfaToken, yet the tries add up over all sign-ins: ten are judged, and the
  // eleventh and twelfth are not.
  expect(answers).toEqual([...Array(10).fill(422), 429, 429])
  // One wrong guess per mailed code stays far from the five that end a code. Only the account's
  // limit of 15 can stop this, so round 15 gives 422 and round 16 gives 429.
  for (let i = 0; i < 16; i++) {
    await cloud.send('POST', '/auth/forgot-password', { email })
    const guess = { email, code: 'AAAAAAAA', ...chosen }
    answers.push((await cloud.send('POST', '/auth/reset-password', guess)).status)
  }
  expect(answers.slice(-2)).toEqual([422, 429])
})

test('two-factor sign-in by authenticator app, text message and e-mail', async () => {
  const cloud = await testCloud()
  const { email, send } = await cloud.person('ann')
  const login = async () => (await cloud.send('POST', '/auth/login', { email, password })).body
  const verify = (mfaToken: string, code: string) =>
    cloud.send('POST', '/auth/verify-mfa', { email, mfaToken, code })

  const { secret, otpAuthUrl } = (await send('POST', '/auth/mfa/setup-totp', {})).body.data
  expect(otpAuthUrl).toContain(`secret=${secret}`)
  expect((await login()).accessToken).toBeDefined() // not asked for until it is confirmed
  // Worked out from the cloud's clock at each call, as a real authenticator app would do from its
  // own.
  const appCode = () => totpCode(secret, totpStep(cloud.now()))
  expect((await send('POST', '/auth/mfa/verify-totp', { code: '000000' })).status).toBe(422)
  await send('POST', '/auth/mfa/verify-totp', { code: appCode() })
  await send('POST', '/auth/mfa/setup-sms', { phone: '+64 21 123 4567' })
  await send('POST', '/auth/mfa/verify-sms', { code: cloud.codeFor('+64 21 123 4567') })
  await send('POST', '/auth/mfa/setup-email', {})
  // Nothing is waiting to be confirmed here, so cancelling must leave all three methods in place.
  await send('POST', '/auth/mfa/cancel-setup', {})
  expect((await send('GET', '/auth/mfa/status')).body.data).toEqual({
    enabled: true,
    availableMethods: ['totp', 'sms', 'email'],
    defaultMethod: 'totp',
  })

  const byApp = await login()
  expect(byApp).toMatchObject({ requiresMfa: true, defaultMethod: 'totp' })
  expect(byApp.accessToken).toBeUndefined()
  const code = appCode()
  expect((await verify(byApp.mfaToken, code)).body.accessToken).toBeDefined()
  expect((await verify((await login()).mfaToken, code)).status).toBe(422) // seen over someone's shoulder

  for (const [method, to] of [
    ['sms', '+64 21 123 4567'],
    ['email', email],
  ] as const) {
    // Login starts with the default method, the app; resending switches this same challenge to the
    // other one.
    const { mfaToken } = await login()
    await cloud.send('POST', '/auth/resend-mfa', { email, mfaToken, method })
    const sent = cloud.codeFor(to)
    expect((await verify(mfaToken, sent)).body.accessToken).toBeDefined()
    // The same challenge and code can't sign in twice.
    expect((await verify(mfaToken, sent)).status).toBe(422)
  }

  // With the last method gone, the password alone gives tokens again.
  for (const method of ['totp', 'sms', 'email']) await send('POST', '/auth/mfa/disable', { method })
  expect((await login()).accessToken).toBeDefined()
})

test('authenticator codes agree with the published test vectors', () => {
  const secret = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ' // "12345678901234567890"
  // 59 seconds fall in step 1, as 59,000 / 30,000 rounds down. The second code begins with 0,
  // which also checks that short results are padded to six digits.
  expect([59, 1111111109, 20000000000].map(seconds => totpCode(secret, totpStep(seconds * 1000)))).toEqual([
    '287082',
    '081804',
    '353130',
  ])
})
