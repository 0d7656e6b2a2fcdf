/*
 * Checks the install command that the set-up suggests on different Linux systems, without needing
 * those systems. Each case fills a temporary folder with fake package tools and makes it the whole
 * PATH, so what can be found there decides the answer. The folder and the changed PATH last for
 * one test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installCommand, programs } from './setup.js'

/** Makes a machine that has only these programs, each a line of shell. */
function machineWith(commands: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'machine-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const [name, line] of Object.entries(commands))
    writeFileSync(join(folder, name), `#!/bin/sh\n${line}\n`, { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
}

// The apt-cache scripts print their second argument, the package asked about, as if it were
// available. Ubuntu's prints nothing for chromium, so chromium-browser is expected there.
test.runIf(process.platform === 'linux').each([
  ['Debian', { 'apt-get': '', 'apt-cache': 'echo $2' }, 'apt-get install chromium ffmpeg zenity'],
  [
    'Ubuntu',
    { 'apt-get': '', 'apt-cache': 'test $2 = chromium || echo $2' },
    'apt-get install chromium-browser ffmpeg zenity',
  ],
  ['a Debian without its lists', { 'apt-get': '' }, 'apt-get install chromium ffmpeg zenity'],
  ['Fedora', { dnf: '' }, 'dnf install chromium ffmpeg-free zenity'],
  ['openSUSE', { zypper: '' }, 'zypper install chromium ffmpeg zenity'],
  ['Arch', { pacman: '' }, 'pacman -S chromium ffmpeg zenity'],
])('on %s the set-up names its own command', (_system, commands, wanted) => {
  machineWith(commands as Record<string, string>)
  expect(installCommand(programs)).toBe(`sudo ${wanted}`)
})

test.runIf(process.platform === 'linux')('on a system that it does not know, it names none', () => {
  machineWith({})
  expect(installCommand(programs)).toBeUndefined()
})
