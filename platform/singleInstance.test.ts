/*
 * Tests that one process at a time holds a folder, with launches made in this process and, where
 * an instance must be killed, in a child process. A call gives null when another instance took the
 * launch over, and otherwise an instance that holds the folder until `release`. Each test gets a
 * fresh folder and must release what it won before the folder is removed.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { becomeOnlyInstance, type Launch } from './singleInstance'

let folder: string
beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), 'instance-'))))
afterEach(() => rm(folder, { recursive: true }))

/**
 * Answers that the launch was taken over, which makes the second caller give up with null.
 */
const takes = (_launch: Launch) => Promise.resolve(true)

test('a second launch hands over how it was started, until the first is released', async () => {
  const heard = vi.fn(takes)
  // The umlaut and the space check that arguments arrive unchanged.
  const launch = { argv: ['editor', 'ä project.tovu'], cwd: '/home/someone' }
  const first = await becomeOnlyInstance(folder, heard)
  expect(await becomeOnlyInstance(folder, takes, launch)).toBeNull()
  expect(heard).toHaveBeenCalledExactlyOnceWith(launch)
  await first?.release()
  const next = await becomeOnlyInstance(folder, takes)
  expect(next).not.toBeNull()
  await next?.release()
})

test('folders with a long way to them keep apart, in any script', async () => {
  // 50 letters make 100 bytes in UTF-8, which brings the path near or over what a Unix socket
  // address can hold. The two folders differ only at the end, so an address cut short would be the
  // same for both.
  const common = join(folder, 'видео'.repeat(10)) // twice as many bytes as letters
  for (const own of [join(common, 'мои'), join(common, 'твои')]) {
    const instance = await becomeOnlyInstance(own, takes)
    onTestFinished(() => instance?.release())
    expect(instance).not.toBeNull()
    expect(await becomeOnlyInstance(own, takes)).toBeNull()
    // Nobody else may listen where a launch is told of.
    if (process.platform === 'linux') expect(await readdir(own)).toContain('instance.sock')
  }
})

test('one that has no window any more is waited for', async () => {
  // False means the launch was not taken over, so the second caller has to wait instead of giving
  // up.
  const first = await becomeOnlyInstance(folder, () => Promise.resolve(false))
  const next = becomeOnlyInstance(folder, takes)
  // The race yields 'waits' only if the second launch is still pending after 300 ms.
  expect(await Promise.race([next, wait(300, 'waits')])).toBe('waits')
  await first?.release()
  expect(await next).not.toBeNull()
  await (await next)?.release()
})

test('of launches at the same moment one wins, also after a crash', async () => {
  // Stands for the socket file a crashed instance leaves behind. All five launches find it, and
  // only one may replace it.
  await writeFile(join(folder, 'instance.sock'), '') // nobody listens there
  const launches = await Promise.all(Array.from({ length: 5 }, () => becomeOnlyInstance(folder, takes)))
  const winners = launches.filter(launch => launch !== null)
  expect(winners).toHaveLength(1)
  await winners[0]?.release()
})

/** An instance in a process of its own, which answers a launch with `answer`. */
async function otherInstance(answer: string): Promise<ChildProcess> {
  // `resume` discards what the launch sends, without which 'end' would never come. `allowHalfOpen`
  // keeps the answering side open after that, so `answer` decides whether and when to reply.
  const program = `
    const { createServer } = require('node:net')
    const server = createServer({ allowHalfOpen: true }, socket => socket.resume().on('end', () => ${answer}))
    server.listen(${JSON.stringify(join(folder, 'instance.sock'))}, () => console.log('there'))`
  const child = spawn(process.execPath, ['-e', program], { stdio: ['ignore', 'pipe', 'inherit'] })
  await once(child.stdout, 'data')
  // Written only once the socket listens. It names the process to be killed if it doesn't give
  // way.
  await writeFile(join(folder, 'instance.pid'), String(child.pid))
  return child
}

// The first never replies and the second replies but stays, so both must be killed. The third
// exits by itself after 200 ms, well within the 1000 ms of `endMs`, so no signal is expected.
test.each([
  ['hangs', 'null', 'SIGKILL'],
  ['has no window and does not end', "socket.end('ending')", 'SIGKILL'],
  ['ends', "{ socket.end('ending'); setTimeout(process.exit, 200) }", null],
])('one that %s gives way', async (_, answer, signal) => {
  const other = await otherInstance(answer)
  // Listens before the takeover, as the exit would otherwise be missed.
  const ended = once(other, 'exit')
  const limits = { answerMs: 500, endMs: 1000 }
  const next = await becomeOnlyInstance(folder, takes, undefined, limits)
  expect(next).not.toBeNull()
  // 'exit' passes the code and then the signal.
  expect((await ended)[1]).toBe(signal)
  await next?.release()
})
