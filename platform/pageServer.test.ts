import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPageServer, type PageServer } from './pageServer'
import { pageFolder } from './testing/startTestRuntime'

const folder = mkdtempSync(join(tmpdir(), 'media-'))
const clip = join(folder, 'clip.mp4')
// Byte i is 65 + i % 26, the letters A to Z over and over, so the first byte of an answer tells
// where it was cut: offset 100 gives 65 + 22, a W.
writeFileSync(clip, Buffer.from(Array.from({ length: 1000 }, (_, i) => 65 + (i % 26))))
writeFileSync(join(folder, 'empty.wav'), '')

let server: PageServer
beforeAll(async () => {
  server = await startPageServer({
    pageFolder,
    pagePolicy: () => "default-src 'self'",
    // Settles at once, so HTML pages aren't held back here.
    pageMayLoad: async () => {},
    exchange: async ({ response }) => void response.writeHead(200).end('exchanged'),
    media(id) {
      if (id === 'clip') return { path: clip, mimeType: 'video/mp4' }
      if (id === 'empty') return { path: join(folder, 'empty.wav'), mimeType: 'audio/wav' }
      // Never written to disk. A missing file, a folder and an id that is 'gone' must all end in
      // 410, while an unknown id is 404.
      if (id === 'lost') return { path: join(folder, 'lost.mp4'), mimeType: 'video/mp4' }
      if (id === 'folder') return { path: folder, mimeType: 'video/mp4' }
      return id === 'revoked' ? 'gone' : 'unknown'
    },
    foreign(path) {
      if (path === 'job/index.html')
        return { text: '<p>', mimeType: 'text/html', policy: "default-src 'none'" }
      return path === 'job/asset/a' ? { redirect: 'http://media.localhost/clip' } : null
    },
  })
})
afterAll(() => {
  // Also drops connections that are still open, which would otherwise keep the server from
  // finishing.
  server.close()
  rmSync(folder, { recursive: true })
})

async function ask(host: string, path: string, headers: Record<string, string> = {}, method = 'GET') {
  return new Promise<{ status?: number; headers: Record<string, unknown>; body: string }>(
    (resolve, reject) => {
      // The path goes out as written. A client that parses URLs would resolve `/../` itself, and
      // the server would never see it.
      const options = { port: server.port, host: '127.0.0.1', path, method, headers: { host, ...headers } }
      request(options, async answer => {
        resolve({ status: answer.statusCode, headers: answer.headers, body: await text(answer) })
      })
        .on('error', reject)
        .end()
    },
  )
}

// Ends are inclusive, so `bytes=0-0` is one byte. An end past the file is cut to 999, and `-10`
// means the last ten. A unit other than bytes is ignored and the whole file sent, while a start at
// or beyond 1000, or after its end, is refused.
test.each([
  { range: undefined, status: 200, length: 1000 },
  { range: 'bytes=0-0', status: 206, content: 'bytes 0-0/1000', length: 1 },
  { range: 'bytes=100-', status: 206, content: 'bytes 100-999/1000', length: 900 },
  { range: 'bytes=990-5000', status: 206, content: 'bytes 990-999/1000', length: 10 },
  { range: 'bytes=-10', status: 206, content: 'bytes 990-999/1000', length: 10 },
  { range: 'lines=1-2', status: 200, length: 1000 },
  { range: 'bytes=1000-', status: 416, content: 'bytes */1000' },
  { range: 'bytes=9-3', status: 416, content: 'bytes */1000' },
])('media with the range $range', async ({ range, status, content, length }) => {
  const answer = await ask('media.localhost', '/clip', range ? { range } : {})
  expect(answer.status).toBe(status)
  expect(answer.headers['content-range']).toBe(content)
  expect(answer.headers['access-control-allow-origin']).toBe('*')
  // The 416 rows give no length, as there is no content to compare.
  if (length === undefined) return
  expect(answer.body).toHaveLength(length)
  expect(answer.headers).toMatchObject({ 'content-type': 'video/mp4', 'content-length': String(length) })
  // The first number of content-range is the start: 990 leaves 12 * 0 + 2 when divided by 26, so
  // the body must begin with 67, a C. Without a range it is 0.
  const first = Number(/\d+/.exec(content ?? '0')?.[0])
  expect(answer.body.charCodeAt(0)).toBe(65 + (first % 26))
})

// Paths are decoded once before they are judged: `%2e%2e%2f` becomes `../` and leaves the page
// folder, hence 404, while a lone `%` can't be decoded and `%00` yields a NUL, hence 400. Hosts
// must match as a whole, so a longer name that merely begins with the right one gets 403.
test.each([
  ['media.localhost', '/empty', 200],
  ['media.localhost', '/nobody', 404],
  ['media.localhost', '/revoked', 410],
  ['media.localhost', '/lost', 410],
  ['media.localhost', '/folder', 410],
  ['media.localhost', '/clip/..', 404],
  ['media.localhost', '/..%2f..%2fetc%2fpasswd', 404],
  ['media.localhost', '/%', 400],
  ['app.localhost', '/', 200],
  ['app.localhost', '/../startTestRuntime.ts', 404],
  ['app.localhost', '/%2e%2e%2fstartTestRuntime.ts', 404],
  ['app.localhost', '/..%5cstartTestRuntime.ts', 404],
  ['app.localhost', '//etc/passwd', 404],
  ['app.localhost', '/early.js%00.html', 400],
  ['app.localhost', '/~host/part/x/0', 403], // no key
  ['animate.localhost', '/job/other', 404],
  ['127.0.0.1', '/clip', 403],
  ['rebound.example', '/', 403],
  ['app.localhost.example', '/', 403],
])('%s%s answers %i', async (host, path, status) => {
  expect((await ask(host, path)).status).toBe(status)
})

// The stubbed exchange answers 200, so that status shows the request got past the check of its
// origin. 'null' is the text browsers send for a sandboxed page.
test('the bridge hears the application only', async () => {
  const post = (headers: Record<string, string>) =>
    ask('app.localhost', '/~host/message', { 'x-window-key': 'key', ...headers }, 'POST')
  expect((await post({ origin: 'http://app.localhost' })).status).toBe(200)
  expect((await post({ origin: 'https://foreign.example' })).status).toBe(403)
  expect((await post({ origin: 'null' })).status).toBe(403)
})

test('pages written by others are shut in, and may load what they were given', async () => {
  const page = await ask('animate.localhost', '/job/index.html')
  expect(page.headers['content-security-policy']).toBe("default-src 'none'; sandbox allow-scripts")
  const asset = await ask('animate.localhost', '/job/asset/a')
  expect([asset.status, asset.headers.location]).toEqual([302, 'http://media.localhost/clip'])
})
