import { spawn, execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { once } from 'node:events'
import { build } from 'vite'
import { expect, test, vi } from 'vitest'
import { pageFolder, startTestRuntime } from './testing/startTestRuntime'

/** The browser's processes on this profile. */
function processesOf(profile: string): number[] {
  const lines = execFileSync('ps', ['-eo', 'pid=,stat=,args='], { encoding: 'utf8' }).split('\n')
  return lines.filter(line => line.includes(profile) && !/^\s*\d+ Z/.test(line)).map(line => parseInt(line))
}

test.each([
  ['the last window closes', 'lastWindowClosed'],
  ['the browser is killed', 'died'],
])('when %s, the runtime ends and says so', async (_name, reason) => {
  const app = await startTestRuntime()
  const ended = vi.fn()
  const closed = vi.fn()
  app.runtime.on('ended', ended)
  app.runtime.on('closed', closed)
  if (reason === 'died') process.kill(Math.min(...processesOf(app.profile)), 'SIGKILL')
  else await app.runtime.windows[0]?.close()
  await vi.waitFor(() => expect(ended).toHaveBeenCalledExactlyOnceWith(reason))
  expect(closed).toHaveBeenCalledOnce()
  expect(app.runtime.windows).toEqual([])
  await expect(app.runtime.openWindow()).rejects.toThrow()
  await vi.waitFor(() => expect(processesOf(app.profile)).toEqual([]))
  await app.stop()
})

test('no browser is left behind when the process that started it is killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'parent-'))
  const profile = join(folder, 'profile')
  await build({
    configFile: false,
    logLevel: 'silent',
    build: { ssr: join(import.meta.dirname, 'runtime.ts'), outDir: folder, target: 'node20' },
  })
  const start = `const { startRuntime } = await import(${JSON.stringify(join(folder, 'runtime.js'))})
    const options = ${JSON.stringify({ profile, headless: true, pageFolder })}
    await (await startRuntime(options)).openWindow()
    console.log('open')`
  const parent = spawn(process.execPath, ['--input-type=module', '-e', start], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(parent.stdout, 'data')
  expect(processesOf(`user-data-dir=${profile}`)).not.toEqual([])
  parent.kill('SIGKILL')
  await vi.waitFor(() => expect(processesOf(profile)).toEqual([]))
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
})
