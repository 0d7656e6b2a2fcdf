/*
 * Starts real browsers and watches, through `ps` and signals, that no process outlives its
 * runtime. The profile path in the command line tells a test's browser from others on the machine.
 * Ends are awaited by polling, since processes vanish some time after the event that announces it.
 */
import { spawn, execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { once } from 'node:events'
import { build } from 'vite'
import { expect, test, vi } from 'vitest'
import { pageFolder, startTestRuntime } from './testing/startTestRuntime'
import type { AppWindow } from './types'

/** The browser's processes on this profile. */
function processesOf(profile: string): number[] {
  // The `=` after each column leaves out its heading, so every line is a process.
  const lines = execFileSync('ps', ['-eo', 'pid=,stat=,args='], { encoding: 'utf8' }).split('\n')
  // State Z is a process that has ended but was not yet collected by its parent; it counts as
  // gone. `parseInt` reads the pid and stops at the state.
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
  // The lowest pid is taken for the main process, as its helpers are started after it.
  if (reason === 'died') process.kill(Math.min(...processesOf(app.profile)), 'SIGKILL')
  else await app.runtime.windows[0]?.close()
  await vi.waitFor(() => expect(ended).toHaveBeenCalledExactlyOnceWith(reason))
  expect(closed).toHaveBeenCalledOnce()
  expect(app.runtime.windows).toEqual([])
  await expect(app.runtime.openWindow()).rejects.toThrow()
  await vi.waitFor(() => expect(processesOf(app.profile)).toEqual([]))
  await app.stop()
})

test('when the process that started it is killed, the browser ends, and until then nobody gets its port', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'parent-'))
  const profile = join(folder, 'profile')
  // The parent below is plain Node, which gets the runtime as built JavaScript.
  await build({
    configFile: false,
    logLevel: 'silent',
    build: { ssr: join(import.meta.dirname, 'runtime.ts'), outDir: folder, target: 'node20' },
  })
  const start = `const { startRuntime } = await import(${JSON.stringify(join(folder, 'runtime.js'))})
    const options = ${JSON.stringify({ profile, headless: true, pageFolder })}
    const runtime = await startRuntime(options)
    await runtime.openWindow()
    console.log(runtime.port)`
  const parent = spawn(process.execPath, ['--input-type=module', '-e', start], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The port is printed only after the window has opened, so the browser is running by now.
  const [port] = await once(parent.stdout, 'data')
  const browser = Math.min(...processesOf(`user-data-dir=${profile}`))
  // Frozen, the browser can't react to its parent's death before the port has been tried. It still
  // holds the listener, so the port must be taken.
  process.kill(browser, 'SIGSTOP')
  parent.kill('SIGKILL')
  await once(parent, 'exit')
  const stranger = createServer().listen(Number(port), '127.0.0.1')
  // `once` rejects when the server emits an error, whose code then becomes the outcome.
  const outcome = await once(stranger, 'listening').catch(({ code }) => code)
  process.kill(browser, 'SIGCONT')
  expect(outcome).toBe('EADDRINUSE')
  await vi.waitFor(() => expect(processesOf(profile)).toEqual([]))
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
})

test('workers run though nobody inspects the page', async () => {
  const app = await startTestRuntime()
  const answered = vi.fn()
  app.runtime.handle('answered', answered)
  // The worker is created only when 'start' is pushed, which happens after the inspecting
  // connection is closed.
  await app.page.evaluate(`__tovuHost.on('start', () => {
    const worker = new Worker(URL.createObjectURL(new Blob(['postMessage(1)'])))
    worker.onmessage = () => __tovuHost.call('answered', [])
  })`)
  await app.browser.close() // it only lets go of the page; until then it would wake the worker itself
  app.runtime.push(app.runtime.windows[0] as AppWindow, 'start', null)
  await vi.waitFor(() => expect(answered).toHaveBeenCalled())
  await app.stop()
})
