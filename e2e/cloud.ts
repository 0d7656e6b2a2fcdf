import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page, Request } from 'playwright-core'
import type { RunningApp } from './app'

const empty = { width: 1920, height: 1080, fps: 30, tracks: [], clips: [] }

/**
 * As `page.route`, from the very next request on. Clicks and keys reach the page by another way than a new route, and
 * one in a hundred overtakes it; the question to the page waits for the route.
 */
export async function routeNow(page: Page, ...route: Parameters<Page['route']>): Promise<void> {
  await page.route(...route)
  await page.evaluate(() => {})
}

/** The page can't reach the cloud; the device itself goes on working. */
export const cutOff = (page: Page) => routeNow(page, /\/api\/v1\//, route => route.abort())
export const reconnect = (page: Page) => page.unrouteAll()

/** The application's own cloud, asked as the person who is signed in. Paths begin with "~" below their workspace. */
export function cloudOf({ page, dataDir }: Pick<RunningApp, 'page' | 'dataDir'>) {
  const seen = { address: '', workspace: '', authorization: '' }
  function note(request: Request): void {
    const [, address, workspace] = /^(http.+\/api\/v1)\/organizations\/([^/?]+)\//.exec(request.url()) ?? []
    const { authorization } = request.headers()
    if (address && workspace && authorization) Object.assign(seen, { address, workspace, authorization })
  }
  page.on('request', note)
  void page.requests().then(earlier => earlier.forEach(note))

  async function ask<T>(method: string, path: string, body?: object): Promise<T> {
    while (!seen.authorization) await page.waitForTimeout(20)
    const address = seen.address + path.replace('~', `/organizations/${seen.workspace}`)
    const answer = await fetch(address, {
      method,
      headers: {
        authorization: seen.authorization,
        ...(body && { 'content-type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
    })
    const text = await answer.text()
    if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${text}`)
    const parsed = JSON.parse(text || '{}')
    return parsed.data ?? parsed
  }

  async function folderId(name: string, parentFolderId?: string): Promise<string> {
    const query = `?scope=org${parentFolderId ? `&parentFolderId=${parentFolderId}` : ''}`
    for (let tries = 0; tries < 100; tries++) {
      const { folders } = await ask<{ folders: { id: string; name: string }[] }>('GET', `~/folders${query}`)
      const folder = folders.find(candidate => candidate.name === name)
      if (folder) return folder.id
      await page.waitForTimeout(100) // at the first start it comes in a moment
    }
    throw new Error(`No folder "${name}"`)
  }

  return {
    ask,
    /** Saves a project beside the others, or in one of their folders; an empty one when none is given. */
    async addProject(projectName: string, folderName?: string, composition: object = empty): Promise<void> {
      const root = await folderId('Video Projects')
      await ask('POST', '~/video-editor/video-projects', {
        projectName,
        folderId: folderName ? await folderId(folderName, root) : root,
        scopeType: 'org',
        scopeId: null,
        visibility: 'org_only',
        composition,
        mediaRefs: [],
        exportSettings: {},
      })
    },
    /** Signs this device out as its person can from another one. */
    async endSession(): Promise<void> {
      const { currentSessionId } = await ask<{ currentSessionId: string }>('GET', '/account/sessions')
      await ask('DELETE', `/account/sessions/${currentSessionId}`)
    },
    /** The code of the newest message to an address or phone. */
    codeFor(to: string): string {
      const outbox = join(dataDir, 'cloud/outbox')
      const messages = readdirSync(outbox)
        .sort()
        .map(name => readFileSync(join(outbox, name), 'utf8'))
      const newest = messages.findLast(message => message.startsWith(`To: ${to}\n`))
      return /Enter (\w+) /.exec(newest ?? '')?.[1] ?? ''
    },
  }
}
