/*
 * Starts a cloud for one test in a temporary folder and gives the test ways to talk to it over
 * HTTP. Everything goes through one send function; signing up a person reads the mailed code from
 * the outbox folder, makes a workspace and returns a sender tied to that person's token and
 * workspace. The server takes its time from a clock that the test can put forward. It has to be
 * called while a test runs, because closing the server and removing the folder are registered with
 * that test.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { type CloudOptions, startCloud } from '../server'

// Answers are read as the clients read them: by the names of their fields, without a schema.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Body = any

/**
 * The body is parsed when the server calls it JSON and is plain text otherwise, as with streams.
 */
export interface Answer {
  status: number
  body: Body
  headers: Headers
}

/**
 * Somebody signed up, with a workspace of their own. Their send keeps the access token from
 * sign-up: changing the field on this object doesn't change what is sent.
 */
export interface Person {
  email: string
  org: string
  accessToken: string
  refreshToken: string
  /** Sends a request as this person; paths that begin with "~" are below their workspace. */
  send(method: string, path: string, body?: unknown): Promise<Answer>
  upload(
    name: string,
    content: string | Uint8Array<ArrayBuffer>,
    fields?: Record<string, string>,
  ): Promise<Body>
}

/**
 * The same for each person made here, so a test can also sign in by hand.
 */
export const password = 'correct horse'

/** A real cloud in a folder of its own, gone when the test ends. Its clock can be put forward. */
export async function testCloud(options: Partial<CloudOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-cloud-'))
  let aheadMs = 0
  // The options come last and can replace any of these settings. Port 0 lets the system pick a
  // free one, so tests can run side by side.
  const cloud = await startCloud({
    dataFolder: folder,
    port: 0,
    // The offset is read at each call, so after wait(60000) the running server sees a time one
    // minute later. A test that passes its own now gives this up.
    now: () => Date.now() + aheadMs,
    print: () => undefined,
    ...options,
  })
  onTestFinished(async () => {
    // The server is closed first, so that it no longer uses the files when they are removed.
    await cloud.close()
    rmSync(folder, { recursive: true })
  })

  const send = async (method: string, path: string, body?: unknown, token?: string): Promise<Answer> => {
    // For a form, fetch writes the content type itself, because it must contain the boundary
    // between the parts.
    const isForm = body instanceof FormData
    const response = await fetch(path.startsWith('http') ? path : cloud.baseUrl + path, {
      method,
      headers: {
        ...(token && { authorization: `Bearer ${token}` }),
        ...(body !== undefined && !isForm && { 'content-type': 'application/json' }),
      },
      body: isForm ? body : JSON.stringify(body),
    })
    const text = await response.text()
    const isJson = response.headers.get('content-type')?.includes('json')
    return { status: response.status, body: isJson ? JSON.parse(text) : text, headers: response.headers }
  }

  /** The code of the newest message to an address. */
  const codeFor = (to: string): string => {
    // Messages lie here as files whose names have to sort by age, since the last match counts as
    // the newest.
    const outbox = join(folder, 'outbox')
    const messages = readdirSync(outbox)
      .sort()
      .map(name => readFileSync(join(outbox, name), 'utf8'))
    // The line break after the address keeps a longer address with the same beginning from
    // matching.
    const newest = messages.findLast(message => message.startsWith(`To: ${to}\n`))
    return /Enter (\w+) /.exec(newest ?? '')?.[1] ?? ''
  }

  const person = async (name: string): Promise<Person> => {
    const email = `${name}@example.com`
    const account = { firstName: name, lastName: 'Doe', email, password, passwordConfirmation: password }
    // The order is fixed: signing up writes the message with the code, the code brings the tokens,
    // and the workspace needs a token.
    await send('POST', '/auth/signup', account)
    const { body } = await send('POST', '/auth/verify-email', { email, code: codeFor(email) })
    const { accessToken, refreshToken } = body
    const org = (await send('POST', '/organizations', { name: `${name}’s place` }, accessToken)).body.id
    // "~/files" becomes "/organizations/", the workspace's id and "/files". Only a "~" at the very
    // beginning is replaced.
    const own: Person['send'] = (method, path, content) =>
      send(method, path.replace(/^~/, `/organizations/${org}`), content, accessToken)
    return {
      email,
      org,
      accessToken,
      refreshToken,
      send: own,
      async upload(fileName, content, fields = {}) {
        const form = new FormData()
        form.append('file', new File([content], fileName)) // the file comes first, as clients send it
        // A scope among the given fields replaces "org".
        for (const [field, value] of Object.entries({ scope: 'org', ...fields })) form.append(field, value)
        return (await own('POST', '~/files', form)).body.file
      },
    }
  }

  return {
    folder,
    baseUrl: cloud.baseUrl,
    owner: cloud.owner,
    signInOwner: cloud.signInOwner,
    send,
    codeFor,
    person,
    // Waits add up, and no real time passes.
    wait: (ms: number) => void (aheadMs += ms),
    now: () => Date.now() + aheadMs,
  }
}
