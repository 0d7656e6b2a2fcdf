import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { password, testCloud } from '../cloud/testing/testCloud'
import { startApp, temporaryFolder, type AppOptions } from './app'

/** One account on one cloud, and as many devices as a test wants, each signed in. */
export async function sharedAccount() {
  const cloud = await testCloud()
  const mira = await cloud.person('mira')
  /** A new device, or with its `dataDir` an earlier one that starts again. */
  async function device(options: AppOptions = {}, person = mira) {
    const env = { TOVU_API_BASE: cloud.baseUrl, ...options.env }
    if (options.dataDir) return startApp({ ...options, env })
    const dataDir = await temporaryFolder()
    const { body } = await cloud.send('POST', '/auth/login', { email: person.email, password })
    const session = JSON.stringify({ refreshToken: body.refreshToken, user: body.user, orgId: person.org })
    writeFileSync(join(dataDir, 'tovu-mallo-store.json'), JSON.stringify({ 'tovu-mallo-session': session }))
    return startApp({ ...options, dataDir, env })
  }
  return {
    apiBase: cloud.baseUrl,
    /** Asks the cloud as that person; paths that begin with "~" are below their workspace. */
    ask: mira.send,
    upload: mira.upload,
    device,
    /** Of somebody else, with a workspace of their own. */
    strangersDevice: async (options: AppOptions) => device(options, await cloud.person('noa')),
  }
}
