import './nodeVersion.js'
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
  const needed = forTests ? [...programs, ...[...niceToHave, ...forTesting].filter(packageOf)] : programs
  installPrograms(isNew && !forTests ? [...needed, ...niceToHave] : needed, needed)
}

/** Answers whether anything was installed. */
function installPackages() {
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === packagesWanted()) return false
  console.log('Installing packages…')
  runNpm(existsSync(join(root, 'node_modules')) ? 'install' : 'ci', '--no-audit', '--no-fund')
  if (!databaseOpens()) runNpm('rebuild') // it was built for the Node that was here before
  writeFileSync(stamp, packagesWanted())
  return true
}

function runNpm(...args) {
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const options = { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' }
  const run = spawnSync(npm, [...args, '--loglevel', 'error'], options)
  if (run.status !== 0) stop('The packages could not be installed. The lines above say why.')
}

function databaseOpens() {
  const open = `new (require('better-sqlite3'))(':memory:')`
  return spawnSync(process.execPath, ['-e', open], { cwd: root }).status === 0
}

/** Names the locked versions, the Node they were built for, and what else a new machine is looked through for. */
function packagesWanted() {
  const lock = readFileSync(join(root, 'package-lock.json'))
  const extras = niceToHave.map(program => program['apt-get']).join()
  return createHash('sha256').update(lock).update(process.version).update(extras).digest('hex')
}

/** What the application calls on, with the package that brings it: `linux` where its packagers agree. */
export const programs = [
  {
    what: 'a browser',
    found: findBrowser,
    linux: 'chromium',
    get 'apt-get'() {
      return ['chromium', 'chromium-browser'].find(aptKnows) // Ubuntu has only the second, which brings a snap
    },
    brew: '--cask google-chrome',
    winget: 'Google.Chrome',
  },
  {
    what: 'FFmpeg',
    found: () => findOnPath(['ffmpeg']),
    linux: 'ffmpeg',
    dnf: 'ffmpeg-free',
    brew: 'ffmpeg',
    winget: 'Gyan.FFmpeg',
  },
]
if (process.platform === 'linux') {
  programs.push({ what: 'the file dialogs', found: () => findOnPath(['zenity']), linux: 'zenity' })
}

/** Without these the application works, and its screens say what is missing. */
const niceToHave = [
  {
    what: 'speech recognition for captions',
    found: () => findOnPath(['pocketsphinx_batch']),
    'apt-get': 'pocketsphinx',
    brew: 'cmu-pocketsphinx',
  },
  {
    what: 'photos of iPhones',
    // macOS reads them itself, as does the FFmpeg that Windows gets.
    found: () => process.platform !== 'linux' || findOnPath(['heif-convert', 'heif-dec']),
    'apt-get': 'libheif-examples',
    dnf: 'libheif-tools',
    pacman: 'libheif',
  },
]

const forTesting = [
  {
    what: 'recorded speech',
    found: () => existsSync('/usr/share/pocketsphinx/test/data/librivox'),
    'apt-get': 'pocketsphinx-testdata',
  },
]

const linuxPackagers = { 'apt-get': 'install', dnf: 'install', zypper: 'install', pacman: '-S' }

/** Undefined on a Linux that we don't know. */
function packagerHere() {
  if (process.platform === 'darwin') return 'brew'
  if (process.platform === 'win32') return 'winget'
  return Object.keys(linuxPackagers).find(name => findOnPath([name]))
}

/** The package that brings a program here, if there is one. */
function packageOf(program) {
  const packager = packagerHere()
  return program[packager] ?? (packager in linuxPackagers ? program.linux : undefined)
}

const aptKnows = name => spawnSync('apt-cache', ['madison', name], { cwd: root }).stdout?.length > 0

/** Ends the process when something that is needed can't be installed from here. */
function installPrograms(wanted, needed) {
  const missing = wanted.filter(program => !program.found())
  if (missing.length === 0) return
  const mayInstall = process.getuid?.() === 0 && findOnPath(['apt-get'])
  if (mayInstall) {
    console.log(`Installing ${missing.map(program => program.what).join(', ')}…`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const apt = args =>
      spawnSync('apt-get', ['-qq', ...args], { cwd: root, stdio: ['ignore', 'ignore', 'inherit'], env })
    apt(['update'])
    for (const program of missing) apt(['install', '-y', packageOf(program)]) // one that can't be had stops no other
  }
  const stillMissing = missing.filter(program => !program.found())
  for (const program of stillMissing) {
    if (!needed.includes(program) && packageOf(program))
      console.log(`To have ${program.what}: ${installCommand([program])}`)
  }
  const lacking = stillMissing.filter(program => needed.includes(program))
  if (lacking.length === 0) return
  const names = lacking.map(program => program.what).join(', ')
  // A terminal that is open already doesn't learn where winget puts programs.
  const again = process.platform === 'win32' ? 'start again in a new terminal' : 'start again'
  const command = installCommand(lacking)
  const how = command ? `Install with:\n\n  ${command}\n\nand` : 'Install what is missing, then'
  stop(`Tovu-Mallo needs ${names}. ${how} ${again}.`)
}

/** Undefined when we don't know how packages are installed here. */
export function installCommand(missing) {
  const packager = packagerHere()
  const packages = missing.map(packageOf)
  if (packager in linuxPackagers) return `sudo ${packager} ${linuxPackagers[packager]} ${packages.join(' ')}`
  return packager && packages.map(name => `${packager} install ${name}`).join(' && ')
}

function stop(message) {
  console.error(message)
  process.exit(1)
}
