import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { findBrowser, findOnPath } from '../platform/findBrowser.js'

export const root = resolve(import.meta.dirname, '..')

const stamp = join(root, 'node_modules', '.tovu-packages')

/** Makes a machine that has only Node ready. Does nothing when everything is there. */
export function setUp() {
  const isNew = installPackages()
  installPrograms(isNew)
}

/** Answers whether anything was installed. */
function installPackages() {
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === packagesWanted()) return false
  console.log('Installing packages…')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const command = existsSync(join(root, 'node_modules')) ? 'install' : 'ci'
  const args = [command, '--no-audit', '--no-fund', '--loglevel', 'error']
  const run = spawnSync(npm, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (run.status !== 0) stop('The packages could not be installed. The lines above say why.')
  writeFileSync(stamp, packagesWanted())
  return true
}

/** Names the locked versions and the Node they were built for. */
function packagesWanted() {
  const lock = readFileSync(join(root, 'package-lock.json'))
  return createHash('sha256').update(lock).update(process.version).digest('hex')
}

/** What the application calls on, with the package that brings it on each system. */
const programs = [
  {
    what: 'a browser',
    found: findBrowser,
    apt: 'chromium',
    brew: '--cask google-chrome',
    winget: 'Google.Chrome',
  },
  {
    what: 'FFmpeg',
    found: () => findOnPath(['ffmpeg']),
    apt: 'ffmpeg',
    brew: 'ffmpeg',
    winget: 'Gyan.FFmpeg',
  },
]
if (process.platform === 'linux') {
  programs.push({ what: 'the file dialogs', found: () => findOnPath(['zenity']), apt: 'zenity' })
}

/** Without these the application works, and its screens say what is missing. */
const niceToHave = [
  {
    what: 'speech recognition for captions',
    found: () => findOnPath(['pocketsphinx_batch']),
    apt: 'pocketsphinx',
    brew: 'cmu-pocketsphinx',
  },
]

/** What is nice to have is looked for only on a new machine, so that it delays no other start. */
function installPrograms(isNew) {
  const wanted = isNew ? [...programs, ...niceToHave] : programs
  const missing = wanted.filter(program => !program.found())
  if (missing.length === 0) return
  const mayInstall = process.getuid?.() === 0 && findOnPath(['apt-get'])
  if (mayInstall) {
    console.log(`Installing ${missing.map(program => program.what).join(', ')}…`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const apt = args =>
      spawnSync('apt-get', ['-qq', ...args], { stdio: ['ignore', 'ignore', 'inherit'], env })
    apt(['update'])
    for (const program of missing) apt(['install', '-y', program.apt]) // one that can't be had stops no other
  }
  const toAdd = missing.filter(program => niceToHave.includes(program) && !program.found())
  for (const { what, apt, brew } of toAdd) {
    const command = { linux: `sudo apt-get install ${apt}`, darwin: `brew install ${brew}` }[process.platform]
    if (command) console.log(`To have ${what}: ${command}`)
  }
  const stillMissing = programs.filter(program => !program.found())
  if (stillMissing.length === 0) return
  const names = stillMissing.map(program => program.what).join(', ')
  stop(`Tovu-Mallo needs ${names}. Install with:\n\n  ${installCommand(stillMissing)}\n\nand start again.`)
}

function installCommand(missing) {
  if (process.platform === 'darwin') return missing.map(({ brew }) => `brew install ${brew}`).join(' && ')
  if (process.platform === 'win32')
    return missing.map(({ winget }) => `winget install ${winget}`).join(' && ')
  return `sudo apt-get install ${missing.map(({ apt }) => apt).join(' ')}`
}

function stop(message) {
  console.error(message)
  process.exit(1)
}
