/*
 * Tests how the system is told to start this copy. For Linux, real entries are written to a
 * temporary folder, and the command in one of them is unescaped and run through a shell. For
 * Windows only the argument lists are compared, so that test needs no Windows.
 */
import { execFileSync } from 'node:child_process'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { launchCommand, registerOnLinux, windowsEntries } from './systemHandlers'
import { temporaryFolder } from './testing/temporary'

test.runIf(process.platform === 'linux')('project files and links are handed to this copy', async () => {
  const folder = await temporaryFolder()
  // A program that tells what it was started with, at a place that needs every kind of quoting.
  const script = `console.log(JSON.stringify(process.argv.slice(1)))//$HOME "50%" \\n`
  // With `-e`, `process.argv` holds no script path, so `slice(1)` leaves just the link.
  const command = [process.execPath, '-e', script]
  await registerOnLinux(command, folder)
  const entry = join(folder, 'applications/tovu-mallo-links.desktop')
  const [, line = ''] = /^Exec=(.*)$/m.exec(await readFile(entry, 'utf8')) ?? []
  // Once its escapes and codes are resolved, such a line is quoted as for a shell.
  const codes: Record<string, string> = { '\\\\': '\\', '%%': '%', '%u': "'tovumallo://open?a=1&b=$2'" }
  // One pass over both patterns, so that nothing a replacement puts in is resolved again.
  const said = execFileSync('sh', ['-c', line.replace(/\\\\|%./g, code => codes[code] ?? code)], {
    encoding: 'utf8',
  })
  expect(JSON.parse(said)).toEqual(['tovumallo://open?a=1&b=$2'])
  const globs = await readFile(join(folder, 'mime/globs2'), 'utf8')
  expect(globs).toContain('application/x-tovu-mallo-project:*.tmvx')

  // The same command again must write nothing, which the unchanged time shows.
  const { mtimeMs } = await stat(entry)
  await registerOnLinux(command, folder)
  expect((await stat(entry)).mtimeMs).toBe(mtimeMs)
})

test('Windows starts the same program, with the file or link as one word', () => {
  // The third word is a file to open, not part of the command, and is dropped.
  const command = launchCommand(['C:\\My Apps\\node.exe', 'C:\\My Apps\\shell.js', 'first.tmvx'])
  const opens = windowsEntries(command).filter(([key]) => key?.endsWith('command'))
  expect(opens.map(entry => entry.at(-1))).toEqual(
    Array(2).fill('"C:\\My Apps\\node.exe" "C:\\My Apps\\shell.js" "%1"'),
  )
  expect(launchCommand(['/opt/tovu-mallo', '/opt/tovu-mallo'])).toEqual(['/opt/tovu-mallo'])
})
