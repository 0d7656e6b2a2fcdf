/*
 * Runs a cloud over real HTTP and checks what it refuses: other people's data, foreign pages,
 * made-up host names and malformed or unsupported requests. The first test has Ann create one of
 * each kind of thing, then lets nobody and Bob try to reach them. The others look at headers,
 * status codes and error texts. Each test starts its own cloud, so nothing carries over between
 * them.
 */
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { expect, test } from 'vitest'
import { testCloud } from './testing/testCloud'

test('one account never reaches another’s data', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  const file = await ann.upload('song.mp3', 'la la')
  const { folder } = (await ann.send('POST', '~/folders', { name: 'Plans' })).body
  const project = { projectName: 'Trip', composition: { clips: [] }, clientId: 'c' }
  const { fileId } = (await ann.send('POST', '~/video-editor/video-projects', project)).body.data
  const upload = (
    await ann.send('POST', '~/files/large-upload/initiate', { displayName: 'big.mov', sizeBytes: 10 })
  ).body

  // The bodies have to be well formed: the checks for sign-in and membership run before a body is
  // validated, but the 404 case gets as far as validation, which would answer 400 first.
  const requests: [string, string, unknown?][] = [
    ['GET', `~/files/${file.id}`],
    ['GET', `~/files/${file.id}/stream`],
    ['GET', `~/files/${file.id}/preview`],
    ['PATCH', `~/files/${file.id}`, { displayName: 'mine' }],
    ['PATCH', `~/folders/${folder.id}`, { name: 'mine' }],
    ['DELETE', `~/folders/${folder.id}`],
    ['POST', `~/files/bulk-move`, { fileIds: [file.id], folderId: null }],
    ['POST', `~/files/large-upload/complete`, { ...upload, parts: [] }],
    ['GET', `~/content/music-tracks/${file.id}/stream`],
    ['GET', `~/video-editor/probe/${file.id}`],
    ['POST', `~/video-editor/open-project/${fileId}`, {}],
    ['PUT', `~/video-editor/video-projects/${fileId}`, project],
    ['POST', `~/video-editor/video-projects/${fileId}/lease`, { clientId: 'c', deviceLabel: 'd' }],
    ['DELETE', `~/video-editor/video-projects/${fileId}`],
  ]
  // Each request goes out three times: without a token at Ann's address (401), with Bob's token at
  // Ann's address (403), and with Ann's ids below Bob's own workspace (404).
  for (const [method, path, body] of requests) {
    const inAnnsPlace = path.replace('~', `/organizations/${ann.org}`)
    expect((await cloud.send(method, inAnnsPlace, body)).status, `nobody: ${path}`).toBe(401)
    expect((await bob.send(method, inAnnsPlace, body)).status, `a stranger: ${path}`).toBe(403)
    expect((await bob.send(method, path, body)).status, `from elsewhere: ${path}`).toBe(404)
  }
  await bob.send('POST', '~/files/bulk-delete', { fileIds: [file.id, fileId] })
  // Bulk delete's own answer isn't looked at; what counts is that Ann still has both her song and
  // her video project.
  expect((await ann.send('GET', '~/files?recursive=true')).body.files).toHaveLength(2)
  // Expecting `[[]]` demands a body with a single property that holds an empty list.
  for (const list of ['files?recursive=true', 'folders', 'files/recycle-bin'])
    expect(Object.values((await bob.send('GET', `~/${list}`)).body)).toEqual([[]])
  expect((await bob.send('GET', '~/content/music-tracks')).body.data.tracks).toEqual([])
})

test('only the application’s page may read answers, and it sees the headers it needs', async () => {
  const { baseUrl } = await testCloud()
  const ask = async (origin: string) =>
    (await fetch(`${baseUrl}/app/banner`, { headers: { origin } })).headers
  const ours = await ask('http://app.localhost')
  expect(ours.get('access-control-allow-origin')).toBe('http://app.localhost')
  expect(ours.get('access-control-allow-credentials')).toBe('true')
  expect(ours.get('access-control-expose-headers')).toContain('ETag')
  // Either no header at all or one that names another origin will do, since a browser withholds
  // the answer in both cases.
  expect((await ask('http://elsewhere.example')).get('access-control-allow-origin')).not.toBe(
    'http://elsewhere.example',
  )
})

test('only its own names reach the cloud, so that no web page gets there by one that it made up', async () => {
  const { baseUrl } = await testCloud()
  const { port, pathname } = new URL(baseUrl)
  const ask = async (host: string) => {
    // The connection goes to localhost each time and only the Host header changes, as when a
    // foreign name resolves to this machine.
    const sent = request({ host: 'localhost', port, path: `${pathname}/app/banner`, headers: { host } }).end()
    const [answer] = (await once(sent, 'response')) as [IncomingMessage]
    // Drains the unread body so that the socket is let go.
    answer.resume()
    return answer.statusCode
  }
  const hosts = [`localhost:${port}`, `events.localhost:${port}`, `rebound.example:${port}`, '127.0.0.1']
  expect(await Promise.all(hosts.map(ask))).toEqual([200, 200, 403, 403])
})

test('requests without the shape asked for and services that live elsewhere are refused in words', async () => {
  const { send } = await (await testCloud()).person('ann')
  const refusals = [
    await send('POST', '~/folders', { name: 7 }),
    await send('POST', '~/video-editor/ai-generate', { kind: 'video', prompt: 'a cat' }),
    await send('POST', '~/video-editor/render-jobs', {}),
    await send('POST', '~/video-editor/export/publish', {}),
    await send('GET', '~/nowhere'),
  ]
  expect(refusals.map(refusal => refusal.status)).toEqual([400, 501, 501, 501, 404])
  // Asks for two words with a space between them, so a bare code such as `not_found` would fail.
  for (const { body } of refusals) expect(body.error).toMatch(/\w+ \w+/)
})
