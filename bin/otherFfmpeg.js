import { execFile } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { root } from './setup.js'

const run = promisify(execFile)

/**
 * Fetches the FFmpeg of another Debian release into a folder of its own and answers which folder to put first in
 * PATH. The system stays as it is: the programs bring all their libraries, down to the loader.
 */
export async function otherFfmpeg(release) {
  const folder = join(root, 'dist/ffmpeg', release)
  const programs = join(folder, 'bin')
  if (existsSync(programs)) return programs
  rmSync(folder, { recursive: true, force: true }) // what an earlier try left
  const system = join(folder, 'system')
  for (const file of await download(release, join(folder, 'apt'))) await run('dpkg-deb', ['-x', file, system])
  rmSync(join(folder, 'apt'), { recursive: true })
  const unfinished = join(folder, 'unfinished')
  mkdirSync(unfinished)
  for (const name of ['ffmpeg', 'ffprobe'])
    writeFileSync(join(unfinished, name), startScript(system, name), { mode: 0o755 })
  renameSync(unfinished, programs)
  return programs
}

/** Has apt download FFmpeg with all that it needs, as for an empty machine. Answers the files of the packages. */
async function download(release, apt) {
  const archives = join(apt, 'cache/archives')
  for (const folder of [join(apt, 'lists/partial'), join(archives, 'partial')])
    mkdirSync(folder, { recursive: true })
  cpSync('/etc/apt/apt.conf.d', join(apt, 'etc/apt.conf.d'), { recursive: true }) // such as a proxy
  const signed = 'signed-by=/usr/share/keyrings/debian-archive-keyring.gpg'
  writeFileSync(join(apt, 'etc/sources.list'), `deb [${signed}] ${await debianArchive()} ${release} main\n`)
  writeFileSync(join(apt, 'nothing-installed'), '')
  const settings = {
    'Dir::Etc': join(apt, 'etc'),
    'Dir::State::lists': join(apt, 'lists'),
    'Dir::State::status': join(apt, 'nothing-installed'),
    'Dir::Cache': join(apt, 'cache'),
    'APT::Sandbox::User': 'root',
    'Debug::NoLocking': 'true',
  }
  const lines = Object.entries(settings).map(([name, value]) => `${name} "${value}";\n`)
  writeFileSync(join(apt, 'apt.conf'), lines.join(''))
  const env = { ...process.env, APT_CONFIG: join(apt, 'apt.conf') }
  await run('apt-get', ['-qq', 'update'], { env })
  await run('apt-get', ['-qq', '--no-install-recommends', '--download-only', '-y', 'install', 'ffmpeg'], {
    env,
  })
  const packages = readdirSync(archives).filter(name => name.endsWith('.deb'))
  return packages.map(name => join(archives, name))
}

/** Where this machine gets Debian's packages from. */
async function debianArchive() {
  const { stdout } = await run('apt-get', [
    'indextargets',
    '--format',
    '$(LABEL) $(SITE)',
    'Created-By: Packages',
  ])
  const line = stdout.split('\n').find(text => text.startsWith('Debian '))
  if (!line) throw new Error('apt has no archive of Debian')
  return line.slice('Debian '.length)
}

function startScript(system, name) {
  const files = readdirSync(system, { recursive: true }).map(path => join(system, path))
  const loader = files.find(path => /\/ld-linux[^/]*\.so\.\d$/.test(path))
  const libraries = new Set(files.filter(path => /\.so(\.\d+)*$/.test(path)).map(path => dirname(path)))
  const search = [...libraries].join(':')
  return `#!/bin/sh\nexec '${loader}' --argv0 ${name} --library-path '${search}' '${system}/usr/bin/${name}' "$@"\n`
}
