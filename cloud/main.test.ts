import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { build } from 'vite'
import { beforeAll, expect, onTestFinished, test } from 'vitest'

const outDir = join(import.meta.dirname, '../dist/cloud-test')

beforeAll(async () => {
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    build: { ssr: join(import.meta.dirname, 'main.ts'), outDir, target: 'node20' },
  })
})

/** Starts the program as the launcher does and waits for its line. */
async function launch(folder: string) {
  const program = spawn(process.execPath, [join(outDir, 'main.js')], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: {
      ...process.env,
      TOVU_CLOUD_DATA: join(folder, 'data'),
      TOVU_CLOUD_PORT: '0',
      TOVU_CLOUD_OWNER_SESSION: join(folder, 'session.json'),
    },
  })
  onTestFinished(() => void program.kill('SIGKILL'))
  const [line] = await once(createInterface(program.stdout), 'line')
  return { program, baseUrl: /^cloud ready (http:\/\/localhost:\d+\/api\/v1)$/.exec(line)?.[1] }
}

test('the first start makes a session for the owner; the process ends with its launcher', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-main-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const first = await launch(folder)
  const sessionFile = join(folder, 'session.json')
  expect(statSync(sessionFile).mode & 0o777).toBe(0o600)
  const { refreshToken, orgId, user } = JSON.parse(readFileSync(sessionFile, 'utf8'))
  expect(user.email).toMatch(/^[^\s@]+@[^\s@]+\.\w+$/)
  first.program.stdin.end()
  expect((await once(first.program, 'exit'))[0]).toBe(0)

  rmSync(sessionFile)
  const second = await launch(folder)
  expect(() => statSync(sessionFile)).toThrow() // an account exists, so nobody is let in again
  const post = { method: 'POST', headers: { 'content-type': 'application/json' } }
  const renewed = await fetch(`${second.baseUrl}/auth/refresh`, {
    ...post,
    body: JSON.stringify({ refreshToken }),
  })
  const { accessToken } = (await renewed.json()) as { accessToken: string }
  const workspaces = await fetch(`${second.baseUrl}/organizations`, {
    headers: { authorization: `Bearer ${accessToken}` },
  })
  expect(await workspaces.json()).toMatchObject([{ id: orgId, role: 'owner' }])
  second.program.kill('SIGTERM')
  expect((await once(second.program, 'exit'))[0]).toBe(0)
})
