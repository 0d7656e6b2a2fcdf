import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from '../findBrowser.js'
import { overPipes, snapFolder } from '../snap.js'

/**
 * What tests start as their browser. With a snap, their temporary folders move to where it sees them.
 *
 * @returns {string | undefined}
 */
export function testBrowser() {
  const program = findBrowser()
  const snap = program && snapFolder(program)
  if (!snap) return program ?? undefined
  const folder = join(snap, 'tmp')
  mkdirSync(folder, { recursive: true })
  process.env.TMPDIR = folder
  const starter = join(folder, 'start-browser')
  writeFileSync(starter, `#!/bin/sh\nexec bash -c '${overPipes}' '${program}' "$@"\n`, { mode: 0o755 })
  return starter
}
