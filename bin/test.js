/*
 * Runs the checks in stages after set-up and build, and ends with code 1 at the first stage that
 * fails, so later stages are not started.
 */
import { spawn } from 'node:child_process'
import { build } from './build.js'
import { root, setUp } from './setup.js'

setUp({ forTests: true })
await build()

const vitest = ['npx', 'vitest', 'run', '--project']
/** One after another; the commands of a step run side by side. */
const steps = [
  [
    ['npm', 'run', '--silent', 'lint'],
    ['npm', 'run', '--silent', 'types'],
  ],
  [[...vitest, 'unit', '--project', 'node', '--project', 'browser']],
  [[...vitest, 'e2e']],
]

for (const commands of steps) {
  const codes = await Promise.all(commands.map(run))
  if (codes.some(code => code !== 0)) process.exit(1)
}

function run([command, ...args]) {
  const child = spawn(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  // A child ended by a signal gives null here, which also counts as a failure.
  return new Promise(done => child.on('exit', done))
}
