/*
 * Starts a local HTTP server that answers render, publishing and, if the test sets them, music
 * requests itself, and pipes everything else to the cloud at the given address. Test and server
 * share one state object: the test reads the orders and posts that arrived, and changes jobs,
 * accounts or switches to decide the next answers. Nothing moves by itself, so a queued render
 * stays queued until the test or a request changes it. The server closes when the test finishes.
 */
import { createServer, request as ask, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

interface TestJob {
  id: string
  status: string
  progress?: number
  stage?: string
  queuePosition?: number
  projectName?: string | null
  createdAt: string
  acknowledgedAt?: string
  orgFileId?: string
  streamPath?: string
  errorMessage?: string
  outputSeconds?: number
}

interface TestPost {
  orgFileId: string
  requestId: string
  destinations: { socialAccountId: string; title: string; description: string }[]
}

/**
 * A cloud that renders and publishes, in front of one that does all the rest. The test says how each render gets on
 * and what the platforms answer.
 */
export async function makersCloud(apiBase: string) {
  const behind = new URL(apiBase)
  const state = {
    jobs: [] as TestJob[],
    orders: [] as { payload: Record<string, unknown>; projectName: string | null; requestId: string }[],
    accounts: [] as { id: string; platform: string; name: string; healthStatus?: string }[],
    posts: [] as TestPost[],
    /** Accounts whose platform refuses, each with the reason. */
    refusing: {} as Record<string, string>,
    /** The music library; the cloud behind has one of its own without it. */
    tracks: null as Record<string, unknown>[] | null,
    /** Orders and posts are carried out, but their connection ends before the answer. */
    isLosingAnswers: false,
    /** The next question about a render finds the session expired. */
    isExpired: false,
  }

  // Keys are the method and the path after the organization, with a star where the render's id
  // stood. What a service returns is wrapped as data in the answer.
  const services: Record<string, (id: string, body: string) => unknown> = {
    'GET missing-services': () => null,
    'GET video-editor/destinations': () => state.accounts,
    'GET video-editor/render-jobs': () => state.jobs.toReversed(),
    'POST video-editor/render-jobs'(_id, body) {
      const order = JSON.parse(body)
      state.orders.push(order)
      const id = `job-${state.jobs.length + 1}`
      const createdAt = new Date().toISOString()
      state.jobs.push({ id, status: 'queued', queuePosition: 2, projectName: order.projectName, createdAt })
      return { id }
    },
    'GET video-editor/render-jobs/*': id => jobOf(id),
    'POST video-editor/render-jobs/*/cancel': id => Object.assign(jobOf(id), { status: 'canceled' }),
    'POST video-editor/render-jobs/*/retry': id => Object.assign(jobOf(id), { status: 'queued' }),
    'POST video-editor/render-jobs/*/acknowledge': id =>
      Object.assign(jobOf(id), { acknowledgedAt: new Date().toISOString() }),
    'POST video-editor/export/publish'(_id, body) {
      const post: TestPost = JSON.parse(body)
      state.posts.push(post)
      // Each destination gets a result of its own, so one post can succeed on one account and fail
      // on another.
      return post.destinations.map(({ socialAccountId }) => ({
        socialAccountId,
        displayName: state.accounts.find(({ id }) => id === socialAccountId)?.name,
        ok: !state.refusing[socialAccountId],
        error: state.refusing[socialAccountId],
        externalUrl: 'https://platform.test/post',
      }))
    },
  }
  // Returns the stored job itself and not a copy, so the Object.assign calls above change what
  // later questions see.
  function jobOf(id: string): TestJob {
    const job = state.jobs.find(candidate => candidate.id === id)
    if (!job) throw new Error(`No render ${id}`)
    return job
  }

  async function answer(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const path = incoming.url?.split('?')[0]?.replace(/^\/api\/v1\/organizations\/[^/]+\//, '') ?? ''
    const [, id = ''] = /render-jobs\/([^/]+)/.exec(path) ?? []
    const isOwnMusic = incoming.method === 'GET' && path === 'content/music-tracks' && state.tracks
    const service = isOwnMusic
      ? () => state.tracks
      : services[`${incoming.method} ${id ? path.replace(id, '*') : path}`]
    // This must come before the body is read, because passing on pipes the same stream, and a
    // consumed one would arrive empty.
    if (!service) return passOn(incoming, outgoing)
    const pieces: Buffer[] = []
    for await (const piece of incoming) pieces.push(piece)
    // Only requests that name a render can be refused. The switch is turned off at once, so just
    // one of them gets the 401 and its service is not run.
    const isRefused = id !== '' && state.isExpired
    if (isRefused) state.isExpired = false
    const data = isRefused ? null : service(id, Buffer.concat(pieces).toString())
    // The service has already run here, so the order or post is in the state while the caller sees
    // only a broken connection. A repeated request would show up as a second entry.
    if (incoming.method === 'POST' && state.isLosingAnswers) return void outgoing.destroy()
    // Browsers reject a star as allowed origin when credentials are sent, so the caller's own
    // origin is given back.
    outgoing.writeHead(isRefused ? 401 : 200, {
      'content-type': 'application/json',
      'access-control-allow-origin': incoming.headers.origin ?? '*',
      'access-control-allow-credentials': 'true',
    })
    outgoing.end(JSON.stringify({ data }))
  }

  function passOn(incoming: IncomingMessage, outgoing: ServerResponse): void {
    const { method, url: path } = incoming
    const headers = { ...incoming.headers, host: behind.host } // it answers to its own name only
    const onward = ask({ host: behind.hostname, port: behind.port, method, path, headers }, answered => {
      outgoing.writeHead(answered.statusCode ?? 502, answered.headers)
      answered.pipe(outgoing)
    })
    onward.on('error', () => outgoing.destroy())
    // If the caller leaves first, the request behind is ended too and does not stay open.
    outgoing.on('close', () => onward.destroy())
    incoming.pipe(onward)
  }

  const server = createServer((incoming, outgoing) => void answer(incoming, outgoing))
  // Port 0 lets the system choose a free one, which is read from the server once it listens.
  await new Promise<void>(resolve => server.listen(0, 'localhost', resolve))
  onTestFinished(() => {
    // close alone waits for connections that are still in use, and a long answer could hold it up.
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return { state, apiBase: `http://localhost:${port}/api/v1` }
}
