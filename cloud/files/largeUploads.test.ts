/*
 * Plays a client that uploads a file in parts: it begins, sends parts to signed addresses, asks
 * for the status, and completes or aborts. The parts go out with plain fetch and no sign-in, since
 * their addresses carry the right to write. Each test has its own cloud, whose quota or clock it
 * sets to reach the limits quickly.
 */
import { createHash, randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

test('a large upload survives a break, arrives whole in any order of parts, and completes only once', async () => {
  const cloud = await testCloud()
  const { send } = await cloud.person('ann')
  // At 16 megabytes a part, 33 megabytes make three: two full ones and a last one of a single
  // megabyte.
  const bytes = randomBytes(33 * 1024 ** 2)
  const file = { displayName: 'film.mov', sizeBytes: bytes.length }
  const { key, uploadId, partSize, parts } = (await send('POST', '~/files/large-upload/initiate', file)).body
  expect(parts).toHaveLength(3)
  const put = async ({ partNumber, url }: { partNumber: number; url: string }) => {
    // Part numbers start at 1. For part 3 the end lies at 48 megabytes, and subarray stops at the
    // 33 there are.
    const body = bytes.subarray((partNumber - 1) * partSize, partNumber * partSize)
    const response = await fetch(url, { method: 'PUT', body })
    expect(response.status).toBe(200)
    return { partNumber, etag: response.headers.get('etag') }
  }
  const last = await put(parts[2])
  expect((await fetch(parts[0].url, { method: 'PUT', body: 'too short' })).status).toBe(400)
  // The signature was made for part 1, so it is worth nothing on the address of part 2.
  expect((await fetch(parts[0].url.replace('/1?', '/2?'), { method: 'PUT', body: 'x' })).status).toBe(403)
  const complete = (given: object[]) =>
    send('POST', '~/files/large-upload/complete', { key, uploadId, displayName: 'film.mov', parts: given })
  // Only one part of three is there. The refusal must leave the upload open, as the steps below go
  // on with it.
  expect((await complete([last])).status).toBe(400)

  const status = (
    await send('POST', '~/files/large-upload/status', { key, uploadId, sizeBytes: bytes.length })
  ).body
  expect(status).toMatchObject({ alive: true, partSize, uploaded: [last] })
  // The status hands out addresses for missing parts only, so parts 1 and 2 are sent here, side by
  // side.
  const rest = await Promise.all(status.parts.map(put))
  expect(rest).toHaveLength(2)
  const done = (await complete([last, ...rest])).body.file
  expect(done).toMatchObject({ fileSize: bytes.length, mimeType: 'video/quicktime' })
  // Completing again, as after a lost answer, gives the same file and not a second one.
  expect((await complete([last, ...rest])).body.file.id).toBe(done.id)

  const { downloadUrl } = (await send('GET', `~/files/${done.id}`)).body
  const stored = Buffer.from(await (await fetch(downloadUrl)).arrayBuffer())
  const digest = (data: Buffer) => createHash('sha256').update(data).digest('hex')
  expect(digest(stored)).toBe(digest(bytes))
})

test('an aborted upload is gone and gives its room back', async () => {
  const { send } = await (await testCloud({ quotaGb: 1000 / 1024 ** 3 })).person('ann')
  // The quota comes to 1000 bytes, so one unfinished upload of 900 leaves no room for another
  // until it is aborted.
  const begin = () => send('POST', '~/files/large-upload/initiate', { displayName: 'a', sizeBytes: 900 })
  const { key, uploadId } = (await begin()).body
  expect((await begin()).status).toBe(413)
  await send('POST', '~/files/large-upload/abort', { key, uploadId })
  expect((await send('POST', '~/files/large-upload/status', { key, uploadId })).body.alive).toBe(false)
  expect((await begin()).status).toBe(200)
})

test('the address of a part works for two hours', async () => {
  const cloud = await testCloud()
  const { send } = await cloud.person('ann')
  const begun = await send('POST', '~/files/large-upload/initiate', { displayName: 'a', sizeBytes: 1 })
  const put = async () => {
    const answer = await fetch(begun.body.parts[0].url, { method: 'PUT', body: 'x' })
    return [answer.status, await answer.text()]
  }
  cloud.wait(119 * 60_000)
  expect(await put()).toEqual([200, ''])
  // 119 + 2 = 121 minutes, just past the 120 allowed. The signature still holds, so the answer
  // speaks of expiry.
  cloud.wait(2 * 60_000)
  expect(await put()).toEqual([403, expect.stringContaining('expired')])
})
