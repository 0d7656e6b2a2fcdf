/*
 * Drives the account routes through HTTP and checks what remains afterwards: profile values,
 * living sessions, files on disk. The last two tests also call the cloud directly to see whether
 * the machine's owner gets in without a password. They rest on the order of events, because the
 * first sign-up or the first chosen password closes that way in.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { password, testCloud } from '../testing/testCloud'

test('a profile keeps what it is given, and its picture’s address follows the cloud', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  // Starts with the cloud's own address, so it is stored without that beginning and put together
  // again when read. Nothing checks that such a file exists.
  const avatarUrl = `${cloud.baseUrl}/organizations/x/files/y/stream`
  await ann.send('PATCH', '/account/profile', { avatarUrl })
  // Leaves out `avatarUrl`, which has to keep the picture, and sends null for `phone`, which has
  // to clear it.
  const { data } = (
    await ann.send('PATCH', '/account/profile', { firstName: 'Anna', lastName: 'Poe', phone: null })
  ).body
  expect(data).toMatchObject({ firstName: 'Anna', fullName: 'Anna Poe', phone: null, avatarUrl })
  expect((await ann.send('PATCH', '/account/profile', { avatarUrl: 'javascript:alert(1)' })).status).toBe(422)
  expect((await ann.send('PATCH', '/account/profile', { avatarUrl: null })).body.data.avatarUrl).toBeNull()
})

test('sessions are listed and ended one by one or all but the current one', async () => {
  const cloud = await testCloud()
  const ann = await cloud.person('ann')
  const login = async () =>
    (await cloud.send('POST', '/auth/login', { email: ann.email, password })).body.accessToken
  const others = [await login(), await login(), await login()]
  const { sessions, currentSessionId, meta } = (await ann.send('GET', '/account/sessions')).body.data
  // Three logins and the session Ann already had make four.
  expect(meta.total).toBe(4)
  // The current session leads although it is the oldest; by time alone it would come last.
  expect(sessions[0].id).toBe(currentSessionId)
  const alive = () =>
    Promise.all(
      others.map(async token => (await cloud.send('GET', '/organizations', undefined, token)).status === 200),
    )
  // The part of a token before the dot is the id of its session.
  await ann.send('DELETE', `/account/sessions/${others[1].split('.')[0]}`)
  expect(await alive()).toEqual([true, false, true])
  await ann.send('DELETE', '/account/sessions')
  expect(await alive()).toEqual([false, false, false])
  expect((await ann.send('GET', '/organizations')).status).toBe(200)
})

test('deleting an account takes its files with it and nobody else’s', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  await ann.upload('a.txt', 'ann’s')
  const kept = await bob.upload('b.txt', 'bob’s')
  expect((await ann.send('POST', '/account/delete', { password: 'wrong' })).status).toBe(422)
  expect((await ann.send('POST', '/account/delete', { password })).status).toBe(200)
  expect((await ann.send('GET', '/organizations')).status).toBe(401)
  // Counts files on disk, so a file that lost only its database row would still show up here.
  expect(readdirSync(join(cloud.folder, 'files/kept'))).toHaveLength(1)
  expect((await bob.send('GET', kept.streamPath)).body).toBe('bob’s')
})

test('the owner of the machine gets in without a password until there is one', async () => {
  const cloud = await testCloud()
  const first = cloud.signInOwner()
  const { email, organizations } = { ...first?.user, organizations: first?.organizations }
  expect(organizations).toHaveLength(1)
  expect(cloud.signInOwner()?.organizations).toEqual(organizations)
  // An empty password isn't a way in through the ordinary login, even while none is set.
  expect((await cloud.send('POST', '/auth/login', { email, password: '' })).status).toBe(422)

  const chosen = { password, passwordConfirmation: password }
  const change = (currentPassword: string) =>
    cloud.send('POST', '/account/change-password', { ...chosen, currentPassword }, first?.accessToken)
  // The same call succeeds once and then fails: at first there is nothing to confirm with,
  // afterwards the empty string is compared with the new password.
  expect((await change('')).status).toBe(200)
  expect((await change('')).status).toBe(422)
  expect([cloud.signInOwner(), cloud.owner()]).toMatchObject([null, { email, hasPassword: true }])
  expect((await cloud.send('POST', '/auth/login', { email, password })).body.organizations).toEqual(
    organizations,
  )
})

test('a machine on which somebody signed up has no owner to let in', async () => {
  const cloud = await testCloud()
  await cloud.person('ann')
  // Accounts exist but none is recorded as the owner, so the answer names nobody and claims a
  // password.
  expect(cloud.owner()).toMatchObject({ email: '', hasPassword: true, outbox: join(cloud.folder, 'outbox') })
  expect(cloud.signInOwner()).toBeNull()
})
