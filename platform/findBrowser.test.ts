/*
 * Checks which browser `findBrowser` picks by laying out a small fake disk in a temporary folder
 * and pointing PATH at it. Each case names its files and the expected find by their paths on that
 * disk, so `disk` is put before both. The cases run on Linux only.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { findBrowser } from './findBrowser'
import { snapFolder } from './snap'

const disk = mkdtempSync(join(tmpdir(), 'browsers-'))
// The folder itself goes too; the recursive `mkdirSync` of the next case makes it anew.
afterEach(() => {
  rmSync(disk, { recursive: true, force: true })
  vi.unstubAllEnvs()
})

const snap = '/snap/bin/chromium'
const program = '#!/bin/sh\necho started\n'
/**
 * The script names the snap with `disk` in front, so it points at the fake snap and not at one
 * installed on this machine.
 */
const startsSnap = `#!/bin/sh\nif ! [ -x ${disk}${snap} ]; then exit 1; fi\nexec ${disk}${snap} "$@"\n`

/** A text that begins with a slash is the target of a link. */
test
  .runIf(process.platform === 'linux')
  .each<[what: string, files: Record<string, string>, found: string | null]>([
    ['Debian’s Chromium', { '/usr/bin/chromium': program }, '/usr/bin/chromium'],
    [
      'Chrome before a snap',
      { [snap]: program, '/usr/bin/chromium-browser': startsSnap, '/usr/bin/google-chrome': program },
      '/usr/bin/google-chrome',
    ],
    ['the snap behind Ubuntu’s script', { [snap]: program, '/usr/bin/chromium-browser': startsSnap }, snap],
    ['the snap behind a link', { [snap]: program, '/usr/bin/chromium': snap }, snap],
    ['a snap on PATH', { [snap]: program }, snap],
    ['nothing when the script’s snap is gone', { '/usr/bin/chromium-browser': startsSnap }, null],
  ])('finds %s', (_what, files, found) => {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(disk + path), { recursive: true })
    if (text.startsWith('/')) symlinkSync(disk + text, disk + path)
    else writeFileSync(disk + path, text)
    // chmod follows links, so a case has to list a target before the link to it; the other way
    // round, this would throw because the target does not exist yet.
    chmodSync(disk + path, 0o755)
  }
  vi.stubEnv('TOVU_BROWSER', '')
  vi.stubEnv('PATH', ['/usr/bin', '/snap/bin'].map(folder => disk + folder).join(delimiter))
  const browser = findBrowser()
  expect(browser).toBe(found && disk + found)
  const own = join(userInfo().homedir, 'snap/chromium/common')
  if (browser) expect(snapFolder(browser)).toBe(found === snap ? own : null)
})
