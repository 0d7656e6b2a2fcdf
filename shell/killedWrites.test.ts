/*
 * Kills a writing process at varied moments and checks that the store and the project vault both
 * hold a whole and recent state. Five lanes run side by side in folders of their own, and within a
 * lane each process continues on what the killed one before it left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { ProjectVault } from './projectVault'
import { bundle } from './testing/bundle'
import { temporaryFolder } from './testing/temporary'

test('a process killed while it writes never costs more than its last write', async () => {
  const folder = await temporaryFolder()
  const program = join(folder, 'keepWriting.mjs')
  await bundle(join(import.meta.dirname, 'testing/keepWriting.ts'), program, true)
  await Promise.all([0, 1, 2, 3, 4].map(lane => killTenTimes(program, join(folder, String(lane)), lane)))
})

async function killTenTimes(program: string, folder: string, lane: number) {
  await mkdir(folder)
  const vault = new ProjectVault(folder)
  let finished = 0
  for (let kill = 0; kill < 10; kill++) {
    const child = spawn(process.execPath, [program, folder, String(finished)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    let output = ''
    child.stdout.on('data', (text: Buffer) => (output += text.toString()))
    // The first output shows that writing has begun; a process that ends before that must not
    // leave the test waiting.
    await Promise.race([once(child.stdout, 'data'), once(child, 'close')])
    expect(child.exitCode).toBeNull()
    // The wait varies from 0 to 22 ms: kill 3 in lane 2 waits (21 + 10) % 23 = 8.
    await wait((kill * 7 + lane * 5) % 23)
    child.kill('SIGKILL')
    // Unlike `exit`, `close` comes after the output has been read to its end.
    await once(child, 'close')
    finished = Number(output.trim().split('\n').at(-1))

    const stored = JSON.parse(await readFile(join(folder, 'store.json'), 'utf8')) as Record<string, string>
    const copy = await vault.read('trip')
    const project = JSON.parse(copy?.json ?? 'null') as { count: number; filling: string }
    for (const count of [Number(stored.count), project.count]) {
      // A write may be done but not yet reported: after a reported 12, both 12 and 13 are right.
      expect(count).toBeGreaterThanOrEqual(finished)
      expect(count).toBeLessThanOrEqual(finished + 1)
    }
    // The length follows from the count, so parts of two different writes would not fit together.
    // Count 9 needs 250,000 characters.
    expect(project.filling).toHaveLength(50_000 + (project.count % 7) * 100_000)
    finished = Math.max(Number(stored.count), project.count)
  }
}
