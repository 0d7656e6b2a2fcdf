/*
 * Runs the film tests once for each chosen Debian release's FFmpeg. The builds are fetched side by
 * side, then the tests run one release at a time, and a summary with an exit code closes the run.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter } from 'node:path'
import { otherFfmpeg } from './otherFfmpeg.js'
import { root, setUp } from './setup.js'

/**
 * Makes films with the old, the middle and the newest FFmpeg that people have, as each guesses differently where a
 * graph leaves something open. This machine's own is left to `npm test`.
 */
const system = existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : ''
const releases = ['bookworm', 'trixie', 'sid'].filter(name => !system.includes(`VERSION_CODENAME=${name}\n`))
const filmTests = ['editor/render', 'shell/render', 'shell/animate']

setUp({ forTests: true })
const fetched = await Promise.allSettled(
  releases.map(async release => {
    const folder = await otherFfmpeg(release)
    // Put first, the fetched folder wins over an installed ffmpeg, and the rest of PATH still
    // finds npx.
    const env = { ...process.env, PATH: folder + delimiter + process.env.PATH }
    const version = execFileSync('ffmpeg', ['-version'], { env, encoding: 'utf8' }).split(' ')[2]
    return { env, version }
  }),
)

const outcomes = releases.map((release, at) => {
  const { value, reason } = fetched[at]
  // Without a failed field, a release that could not be fetched is reported but does not itself
  // turn the exit code to 1.
  if (reason) return { text: `NOT TRIED: the FFmpeg of Debian ${release}. ${reason.message}` }
  const { env, version } = value
  console.log(`\nFilms with FFmpeg ${version}`)
  const projects = ['unit', 'node', 'browser'].flatMap(name => ['--project', name])
  const run = spawnSync('npx', ['vitest', 'run', ...projects, ...filmTests], {
    cwd: root,
    env,
    stdio: 'inherit',
  })
  const failed = run.status !== 0
  return { failed, text: `${failed ? 'FAILED' : 'Passed'}: films with FFmpeg ${version}` }
})

console.log(`\n${outcomes.map(outcome => outcome.text).join('\n')}`)
process.exit(outcomes.some(outcome => outcome.failed) ? 1 : 0)
