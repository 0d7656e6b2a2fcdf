/*
 * Readies the machine, builds the application, bundles the benchmarks and runs them in a Node of
 * their own, which lets them call the garbage collector.
 */
import { spawnSync } from 'node:child_process'
import { build } from './build.js'
import { root, setUp } from './setup.js'

setUp({ forTests: true })
await build()
const bundle = ['vite', 'build', '--config', 'vite.bench.config.ts', '--logLevel', 'warn']
const bundled = spawnSync('npx', bundle, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
if (bundled.status !== 0) process.exit(1)
const run = spawnSync(process.execPath, ['--expose-gc', 'dist/bench/run.js', ...process.argv.slice(2)], {
  cwd: root,
  stdio: 'inherit',
})
// The status is null when a signal ended the run, which counts as a failure.
process.exit(run.status ?? 1)
