/*
 * Runs AssistantClients against real files and a real child process. machine() makes a temporary
 * folder in which a small shell script plays the command-line tool and a JSON file holds the
 * settings of the desktop application. The tests act through the public methods and then read
 * those files back, so a change is checked where an assistant would find it. stateOf condenses a
 * listing to pairs of connected and needsRestart, in the order in which the clients were passed
 * in: the command-line tool first, the settings file second.
 */
import { chmod, mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../testing/temporary'
import { AssistantClients } from './assistantClients'
import { ClaudeCode, runnableAmong, startable } from './claudeCode'
import { ClaudeDesktop } from './claudeDesktop'
import { ConnectorScript, SCRIPT_FILE } from './connectorScript'

/** An installation, a settings file, and a command-line tool that keeps its one registration in a file. */
async function machine() {
  const folder = await temporaryFolder()
  // The blank in the folder name ends up in bridgePath, so a step that splits the path at blanks
  // makes a test fail.
  const appDir = join(folder, 'my app')
  await mkdir(join(appDir, 'bin'), { recursive: true })
  // An empty file is enough, because the tests only look for the script and never run it.
  await writeFile(join(appDir, 'bin', SCRIPT_FILE), '')
  const [settings, registration, tool] = ['settings.json', 'registration', 'claude'].map(name =>
    join(folder, name),
  ) as [string, string, string]
  // The second argument is the word after "mcp". "add" writes each argument on a line of its own,
  // which shows where one ends and the next begins. "remove" fails when nothing is registered, so
  // a first connect also passes through that failure.
  await writeFile(
    tool,
    `#!/bin/sh
case "$2" in
  get) cat "${registration}" 2>/dev/null || echo "No MCP server named tovu-mallo" ;;
  remove) rm "${registration}" ;;
  add) for word in "$@"; do echo "$word"; done > "${registration}" ;;
esac`,
  )
  await chmod(tool, 0o755)
  const script = new ConnectorScript(appDir, '/usr/bin/node')
  const clients = new AssistantClients(script, [
    new ClaudeCode(script, async () => tool),
    new ClaudeDesktop(script, settings),
  ])
  const stateOf = async () =>
    (await clients.listAgentClients()).map(({ connected, needsRestart }) => [connected, needsRestart])
  return { appDir, script, clients, settings, registration, stateOf }
}

test('both applications are connected, wait for their restart, and are disconnected', async () => {
  const { script, clients, registration, settings, stateOf } = await machine()
  // The mode differs from the 0600 that a new settings file gets, so the check of the mode below
  // proves that the old one was carried over.
  await writeFile(settings, '{"theme":"dark","mcpServers":{"other":{"command":"x"}}}', { mode: 0o644 })
  expect(await stateOf()).toEqual([
    [false, false],
    [false, false],
  ])
  for (const id of ['claude-code', 'claude-desktop'])
    expect(await clients.connectAgentClient(id)).toEqual({ ok: true, needsRestart: true })
  expect(await stateOf()).toEqual([
    [true, true],
    [true, true],
  ])
  const added = (await readFile(registration, 'utf8')).trim().split('\n')
  expect(added.slice(-3)).toEqual(['--', '/usr/bin/node', script.bridgePath]) // a path with a blank is one word
  expect(JSON.parse(await readFile(settings, 'utf8'))).toEqual({
    theme: 'dark',
    mcpServers: { other: { command: 'x' }, 'tovu-mallo': script.bridgeCommand() },
  })
  expect((await stat(settings)).mode & 0o777).toBe(0o644)

  // The name matches neither client, and still the waiting ends: an introduction is not tied to an
  // id.
  clients.noteClientSeen('Some assistant')
  expect((await stateOf())[0]).toEqual([true, false])
  for (const id of ['claude-code', 'claude-desktop']) await clients.disconnectAgentClient(id)
  expect(JSON.parse(await readFile(settings, 'utf8')).mcpServers).toEqual({ other: { command: 'x' } })
  expect((await stateOf())[0]).toEqual([false, false])
})

test('a settings file that is no JSON is left alone', async () => {
  const { clients, settings, stateOf } = await machine()
  await writeFile(settings, '{ "theme": // mine')
  // Taken off the object, the methods lose their "this", which they need for the private fields;
  // call gives it back.
  for (const change of [clients.connectAgentClient, clients.disconnectAgentClient]) {
    const { ok, error } = await change.call(clients, 'claude-desktop')
    expect([ok, error]).toEqual([false, expect.stringContaining('could not be read as JSON')])
  }
  expect(await readFile(settings, 'utf8')).toBe('{ "theme": // mine')
  // Listing does not reject on the broken file; it counts as holding no registration.
  expect((await stateOf())[1]).toEqual([false, false])
})

test('registrations of a moved application are renewed; those of others are left', async () => {
  const { script, clients, settings, registration } = await machine()
  const was = `/gone/bin/${SCRIPT_FILE}`
  // Split at blanks, this text yields the old path as a word of its own, and that is how heal
  // finds it.
  await writeFile(registration, `  Args: ${was}\n`)
  const entry = { command: 'x', args: [was] }
  await writeFile(settings, JSON.stringify({ mcpServers: { 'tovu-mallo': entry } }))
  const healed = { outcome: 'healed', was, now: script.bridgePath }
  // Healing goes through the clients from last to first, so the desktop application is reported
  // before the tool.
  expect(await clients.healAgentClients()).toEqual([
    { id: 'claude-desktop', ...healed },
    { id: 'claude-code', ...healed },
  ])
  expect((await clients.healAgentClients()).map(({ outcome }) => outcome)).toEqual(['ok', 'ok'])

  // An entry under the same name whose arguments do not name the connector script counts as
  // somebody's own, and heal reports it as ok without renewing it.
  await writeFile(settings, JSON.stringify({ mcpServers: { 'tovu-mallo': { args: ['mine.js'] } } }))
  expect((await clients.healAgentClients())[0]).toMatchObject({ outcome: 'ok' })
})

test('without its script the application offers no connection', async () => {
  const script = new ConnectorScript('/nowhere')
  const clients = new AssistantClients(script, [new ClaudeDesktop(script, '/nowhere/settings.json')])
  expect((await clients.connectAgentClient('claude-desktop')).error).toContain('Reinstalling')
  expect(await clients.healAgentClients()).toMatchObject([{ outcome: 'unknown' }])
  // The id is looked up before the script, so an unknown client is named as such even though the
  // script is missing too.
  expect((await clients.connectAgentClient('other')).error).toBe('Unknown client "other".')
})

test('on Windows the tool is found beside its script for other systems, and started as a batch file', () => {
  const tool = 'C:\\My Tools\\claude.cmd'
  // The first place has no ending that Windows can start and is passed over; the second ends in
  // .cmd and is taken.
  expect(runnableAmong(`C:\\My Tools\\claude\r\n${tool}\r\n`)).toBe(tool)
  expect(runnableAmong('C:\\My Tools\\claude\r\n')).toBeNull()
  const [, args] = startable(tool, ['mcp', 'add', 'C:\\My App\\x.js'])
  expect(args.at(-1)).toBe(`""${tool}" "mcp" "add" "C:\\My App\\x.js""`)
  expect(startable('C:\\claude.exe', ['a'])).toEqual(['C:\\claude.exe', ['a'], {}])
})
