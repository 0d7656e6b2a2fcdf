import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './setup.js'

const vite = join(root, 'node_modules/vite/bin/vite.js')

/** What is built, from which folders and files. */
const targets = [
  { name: 'fonts', from: ['fonts'], command: ['fonts/copy.js'] },
  {
    name: 'page',
    from: ['page', 'editor', 'bridge', 'media', 'fonts', 'vite.config.ts', 'package-lock.json'],
    command: [vite, 'build', '--logLevel', 'warn'],
    done: clearOldAssets,
  },
  {
    name: 'node',
    from: ['shell', 'platform', 'media', 'bridge', 'cloud', 'vite.node.config.ts', 'package-lock.json'],
    command: [vite, 'build', '--logLevel', 'warn', '--config', 'vite.node.config.ts'],
  },
]

/** Builds what is older than its sources, side by side. */
export async function build() {
  const stale = targets.filter(target => {
    const built = changedAt(stampOf(target))
    return target.from.some(source => changedAt(join(root, source)) > built)
  })
  if (stale.length === 0) return
  console.log('Building…')
  const [fonts, rest] = [stale.filter(isFonts), stale.filter(target => !isFonts(target))]
  await Promise.all(fonts.map(buildOne)) // the page takes them in
  await Promise.all(rest.map(buildOne))
}

const isFonts = target => target.name === 'fonts'

const stampOf = target => join(root, 'dist', `.${target.name}`)

async function buildOne(target) {
  const startedAt = new Date()
  const child = spawn(process.execPath, target.command, { cwd: root, stdio: 'inherit' })
  const code = await new Promise(done => child.on('exit', done))
  if (code !== 0) throw new Error(`Building the ${target.name} failed.`)
  target.done?.()
  mkdirSync(join(root, 'dist'), { recursive: true })
  writeFileSync(stampOf(target), startedAt.toISOString())
}

/** A window that is open loads parts of its own build when they are first used, so those stay for a day. */
function clearOldAssets() {
  const folder = join(root, 'dist/page/assets')
  const oldest = Date.now() - 24 * 60 * 60 * 1000
  for (const name of readdirSync(folder)) {
    const file = join(folder, name)
    if (statSync(file).mtimeMs < oldest) rmSync(file)
  }
}

/** The latest change of a file or of anything below a folder; tests don't count. */
function changedAt(path) {
  if (!existsSync(path)) return 0
  const own = statSync(path)
  if (!own.isDirectory()) return own.mtimeMs
  const inside = readdirSync(path).filter(name => !name.includes('.test.'))
  return Math.max(0, ...inside.map(name => changedAt(join(path, name))))
}
