import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { findBrowser, findOnPath } from '../platform/findBrowser.js'

export const root = resolve(import.meta.dirname, '..')

const stamp = join(root, 'node_modules', '.tovu-packages')

/**
 * Makes a machine that has only Node ready. Does nothing when everything is there. What is nice to have is looked
 * for only on a new machine, so that it delays no other start; tests and benchmarks don't begin without it.
 */
export function setUp({ forTests = false } = {}) {
  const isNew = installPackages()
  const needed = forTests ? [...programs, ...niceToHave, ...forTesting].filter(canBeHad) : programs
  installPrograms(isNew && !forTests ? [...needed, ...niceToHave] : needed, needed)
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

/** Names the locked versions, the Node they were built for, and what else a new machine is looked through for. */
function packagesWanted() {
  const lock = readFileSync(join(root, 'package-lock.json'))
  const extras = niceToHave.map(program => program.apt).join()
  return createHash('sha256').update(lock).update(process.version).update(extras).digest('hex')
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
  {
    what: 'photos of iPhones',
    // macOS reads them itself, as does the FFmpeg that Windows gets.
    found: () => process.platform !== 'linux' || findOnPath(['heif-convert', 'heif-dec']),
    apt: 'libheif-examples',
  },
]

const forTesting = [
  {
    what: 'recorded speech',
    found: () => existsSync('/usr/share/pocketsphinx/test/data/librivox'),
    apt: 'pocketsphinx-testdata',
  },
]

const packager = { linux: 'apt', darwin: 'brew', win32: 'winget' }[process.platform] ?? 'apt'
const canBeHad = program => Boolean(program[packager])

/** Ends the process when something that is needed can't be installed from here. */
function installPrograms(wanted, needed) {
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
  const stillMissing = missing.filter(program => !program.found())
  for (const program of stillMissing) {
    if (!needed.includes(program) && canBeHad(program))
      console.log(`To have ${program.what}: ${installCommand([program])}`)
  }
  const lacking = stillMissing.filter(program => needed.includes(program))
  if (lacking.length === 0) return
  const names = lacking.map(program => program.what).join(', ')
  // A terminal that is open already doesn't learn where winget puts programs.
  const again = process.platform === 'win32' ? 'start again in a new terminal' : 'start again'
  stop(`Tovu-Mallo needs ${names}. Install with:\n\n  ${installCommand(lacking)}\n\nand ${again}.`)
}

function installCommand(missing) {
  const packages = missing.map(program => program[packager])
  if (packager === 'apt') return `sudo apt-get install ${packages.join(' ')}`
  return packages.map(name => `${packager} install ${name}`).join(' && ')
}

function stop(message) {
  console.error(message)
  process.exit(1)
}
