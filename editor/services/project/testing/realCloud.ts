import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { startCloud } from '../../../../cloud/server'
import type { Device } from './device'
import { FetchRequest } from './fetchRequest'

/** The local cloud on a folder of its own, reached over a network that tests can disturb. */
export async function startRealCloud() {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-session-'))
  let cloud = await startCloud({ dataFolder: folder, port: 0, print: () => undefined })
  const apiBase = cloud.baseUrl
  const owner = cloud.signInOwner()
  const orgId = owner?.organizations[0]?.id
  const realFetch = globalThis.fetch
  const headers = { Authorization: `Bearer ${owner?.accessToken}` }

  const network = {
    /** Requests that reach the cloud while their answer gets lost. */
    losesAnswersTo: null as RegExp | null,
    /** What the cloud answers in place of its work. */
    refusesWith: null as number | null,
    /** Requests that it is too busy for. */
    refuses: null as RegExp | null,
    delayMs: 0,
    /** Requests whose answer arrives only after `letGo`. */
    holds: null as RegExp | null,
    letGo: () => {},
    /** Of the requests that were sent, as "METHOD path". */
    sent: [] as string[],
  }
  const fetchThroughNetwork: typeof fetch = async (input, init) => {
    const url = String(input)
    const request = `${init?.method ?? 'GET'} ${url.replace(apiBase, '')}`
    network.sent.push(request)
    if (network.delayMs) await new Promise(resolve => setTimeout(resolve, network.delayMs))
    const refusal = network.refusesWith ?? (network.refuses?.test(request) ? 503 : null)
    if (refusal) return new Response('{"error":"Not now"}', { status: refusal })
    const arrived = await realFetch(input, init)
    if (network.holds?.test(request)) await new Promise<void>(resolve => (network.letGo = resolve))
    if (network.losesAnswersTo?.test(request)) throw new TypeError('The connection was cut')
    return arrived
  }
  vi.stubGlobal('fetch', fetchThroughNetwork)
  vi.stubGlobal('XMLHttpRequest', FetchRequest)

  onTestFinished(async () => {
    vi.unstubAllGlobals()
    await cloud.close()
    rmSync(folder, { recursive: true, force: true })
  })

  return {
    orgId: orgId ?? '',
    connection: { apiBase, orgId, getAuthHeaders: () => headers },
    network,
    stop: () => cloud.close(),
    async restart() {
      cloud = await startCloud({
        dataFolder: folder,
        port: Number(new URL(apiBase).port),
        print: () => undefined,
      })
    },
    /** The bytes of every file are gone; the cloud still lists them. */
    damageFiles() {
      rmSync(join(folder, 'files/kept'), { recursive: true })
      mkdirSync(join(folder, 'files/kept'))
    },
    /** Plays the shell's media address for the device's stashed files. */
    serveStashOf(device: Device) {
      const beyond = globalThis.fetch
      vi.stubGlobal('fetch', async (...[input, init]: Parameters<typeof fetch>) => {
        const grantId = /^http:\/\/media\.localhost\/([^?]+)/.exec(String(input))?.[1]
        if (grantId === undefined) return beyond(input, init)
        const file = device.stash.get(grantId)
        return file ? new Response(file.bytes) : new Response(null, { status: 410 })
      })
    },
    /** Straight from the cloud, past the disturbed network. */
    async ask<T>(method: string, path: string, body?: object): Promise<T> {
      const asked = await realFetch(`${apiBase}/organizations/${orgId}${path}`, {
        method,
        headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
        body: body && JSON.stringify(body),
      })
      const text = await asked.text()
      if (!asked.ok) throw new Error(`${method} ${path}: ${asked.status} ${text}`)
      const parsed = text ? (JSON.parse(text) as { data?: T }) : {}
      return (parsed.data ?? parsed) as T
    },
  }
}
export type RealCloud = Awaited<ReturnType<typeof startRealCloud>>
