import { spawn } from 'node:child_process'
import { on, once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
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

/** Starts the program as the launcher does and waits for its two lines. */
async function launch(folder: string) {
  const program = spawn(process.execPath, [join(outDir, 'main.js')], {
    stdio: ['pipe', 'pipe', 'ignore', 'ipc'],
    env: { ...process.env, TOVU_CLOUD_DATA: join(folder, 'data'), TOVU_CLOUD_PORT: '0' },
  })
  onTestFinished(() => void program.kill('SIGKILL'))
  if (!program.stdout) throw new Error('no output')
  const lines = on(createInterface(program.stdout), 'line')
  const [address, baseUrl] = [await lines.next(), await lines.next()].map(
    ({ value: [line] }) => /^cloud (?:at|ready) (http:\/\/localhost:\d+\/api\/v1)$/.exec(line)?.[1],
  )
  expect(address).toBe(baseUrl)
  const ask = async (question: string) => {
    program.send({ id: 'q', question })
    return (await once(program, 'message'))[0].answer
  }
  return { program, baseUrl, ask }
}

test('the launcher gets the owner’s session at every start; the process ends with its launcher', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-main-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const first = await launch(folder)
  const { organizations } = await first.ask('signInOwner')
  first.program.stdin?.end()
  expect((await once(first.program, 'exit'))[0]).toBe(0)

  const second = await launch(folder)
  expect(await second.ask('owner')).toMatchObject({ hasPassword: false })
  const { accessToken } = await second.ask('signInOwner')
  const workspaces = await fetch(`${second.baseUrl}/organizations`, {
    headers: { authorization: `Bearer ${accessToken}` },
  })
  expect(await workspaces.json()).toEqual(organizations)

  // A signal to all processes of a terminal or a session leaves it to its launcher when to end.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) second.program.kill(signal)
  expect(await second.ask('owner')).toMatchObject({ hasPassword: false })
  second.program.disconnect()
  second.program.kill('SIGTERM')
  expect((await once(second.program, 'exit'))[0]).toBe(0)
})
