import { spawnSync } from 'node:child_process'
import { build } from './build.js'
import { root, setUp } from './setup.js'

setUp({ forTests: true })
await build()

const steps = [
  ['npm', 'run', '--silent', 'lint'],
  ['npm', 'run', '--silent', 'types'],
  ['npx', 'vitest', 'run', '--project', 'unit', '--project', 'node', '--project', 'browser'],
  ['npx', 'vitest', 'run', '--project', 'e2e'],
]

for (const [command, ...args] of steps) {
  const run = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (run.status !== 0) process.exit(run.status ?? 1)
}
