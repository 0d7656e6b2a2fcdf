/*
 * Drives the assistant's command-line tool as a child process and reads the registration from the
 * text it prints. Each public method looks the tool up afresh, so one installed in the meantime is
 * noticed, and then goes through run, which lets startable shape the call for the platform.
 * connect and disconnect pass their last call to changed, which turns success or failure into an
 * AgentConnection. heal only reads, until staleScript returns a path; then it registers again
 * through connect.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AgentClient, AgentConnection } from '../../bridge/agent'
import { messageOf } from '../calls'
import { SCRIPT_FILE, SCRIPT_MODE, SERVER_NAME, staleScript } from './connectorScript'
import type { ConnectorScript, HealReport } from './connectorScript'

const QUERY = ['mcp', 'get', SERVER_NAME]
const REMOVE = ['mcp', 'remove', '--scope', 'user', SERVER_NAME]
const NOT_REGISTERED = /No MCP server named/i

/** Registers the editor through the assistant's own command-line tool. */
export class ClaudeCode {
  readonly id = 'claude-code'

  constructor(
    private readonly script: ConnectorScript,
    private readonly findTool = findClaudeCli,
  ) {}

  async describe(): Promise<Omit<AgentClient, 'needsRestart'>> {
    const tool = await this.findTool()
    // No tool, a failed query and a timeout all end as null, which counts as not connected, so a
    // listing survives a tool that hangs.
    const registration = tool && (await run(tool, QUERY, 15_000).catch(() => null))
    return {
      id: this.id,
      name: 'Claude Code',
      detail: 'In the terminal, and in the editor extensions',
      installed: tool !== null,
      connected: typeof registration === 'string' && !NOT_REGISTERED.test(registration),
      manualCommand: this.manualCommand(),
      ...(tool === null && { note: 'Not found on this machine.' }),
    }
  }

  async connect(): Promise<AgentConnection> {
    const tool = await this.findTool()
    if (!tool) return failed('The Claude Code CLI is not installed on this machine.')
    await run(tool, REMOVE, 15_000).catch(() => {}) // there may be none
    const { command, args } = this.script.bridgeCommand()
    // The "--" ends the options of the tool, so what follows is taken as the command to register.
    // Each word is an array element of its own, and a path with blanks stays whole.
    const add = ['mcp', 'add', '--scope', 'user', SERVER_NAME, '-e', `${SCRIPT_MODE}=1`]
    return changed(run(tool, [...add, '--', command, ...args], 20_000))
  }

  async disconnect(): Promise<AgentConnection> {
    const tool = await this.findTool()
    return tool ? changed(run(tool, REMOVE, 15_000)) : failed('The Claude Code CLI is not installed.')
  }

  async heal(): Promise<HealReport> {
    const tool = await this.findTool()
    if (!tool) return { outcome: 'unregistered' }
    const registration = await run(tool, QUERY, 15_000)
    if (NOT_REGISTERED.test(registration)) return { outcome: 'unregistered' }
    // The whole text is compared before it is split. Split first, "/x/my app/bin/a.js" would
    // become "/x/my" and "app/bin/a.js", and the second piece could pass for an outdated place.
    if (registration.includes(this.script.bridgePath)) return { outcome: 'ok' } // it may hold blanks
    const places = registration.split(/\s+/)
    // Something is registered under the name, but no word ends in the connector script, so it is
    // left as it is.
    if (!places.some(place => place.endsWith(SCRIPT_FILE))) return { outcome: 'unknown' }
    const was = staleScript(places)
    if (was === null) return { outcome: 'ok' }
    const { ok, error = '' } = await this.connect()
    return ok ? { outcome: 'healed', was, now: this.script.bridgePath } : { outcome: 'failed', was, error }
  }

  /**
   * Text for a person to paste into a terminal, which is why words with blanks get quotes here;
   * connect passes its words unquoted.
   */
  private manualCommand(): string {
    const { command, args } = this.script.bridgeCommand()
    const words = [command, ...args].map(word => (word.includes(' ') ? `"${word}"` : word))
    return `claude mcp add --scope user ${SERVER_NAME} -e ${SCRIPT_MODE}=1 -- ${words.join(' ')}`
  }
}

const failed = (error: string): AgentConnection => ({ ok: false, needsRestart: false, error })

/**
 * Takes work that is already under way. Each success asks for a restart, a removal included, and
 * an error without words gets a fixed sentence.
 */
async function changed(work: Promise<string>): Promise<AgentConnection> {
  try {
    await work
    return { ok: true, needsRestart: true }
  } catch (error) {
    return failed(messageOf(error) || 'The Claude Code CLI refused the change.')
  }
}

/** What the program wrote. Its own words are the reason when it fails. */
function run(program: string, args: readonly string[], timeout: number): Promise<string> {
  return new Promise((done, fail) => {
    const [file, words, options] = startable(program, args)
    // When the time is up the process is killed and the callback gets an error; if the program
    // wrote no complaint by then, the message of that error is the reason.
    execFile(file, words, { ...options, timeout, windowsHide: true }, (error, output, complaint) => {
      if (error) fail(new Error(complaint.trim() || error.message))
      else done(output)
    })
  })
}

/** Windows runs its batch files, which npm makes for every tool, only through its command line. */
export function startable(
  program: string,
  args: readonly string[],
): [program: string, args: readonly string[], options: { windowsVerbatimArguments?: true }] {
  if (!/\.(cmd|bat)$/i.test(program)) return [program, args, {}]
  // For "C:\T\claude.cmd" with "mcp" and "get" the line is "C:\T\claude.cmd" "mcp" "get", with
  // each word quoted, and it is then put into one more pair of quotes. With /s the command line
  // strips just that outer pair, so the inner quotes still hold paths with blanks together. The
  // verbatim option keeps Node from escaping the quotes, and /d skips AutoRun commands.
  const line = [program, ...args].map(word => `"${word}"`).join(' ')
  const shell = process.env.ComSpec || 'cmd.exe'
  return [shell, ['/d', '/s', '/c', `"${line}"`], { windowsVerbatimArguments: true }]
}

/** Of the places that Windows finds: beside each batch file lies a script for other systems, without an ending. */
export const runnableAmong = (places: string): string | null =>
  places.split(/\r?\n/).find(place => /\.(exe|cmd|bat)$/i.test(place)) ?? null

async function findClaudeCli(): Promise<string | null> {
  const home = homedir()
  const isWindows = process.platform === 'win32'
  const places = isWindows
    ? [
        join(process.env.LOCALAPPDATA || join(home, 'AppData', 'Local'), 'Programs', 'claude', 'claude.exe'),
        join(home, '.local', 'bin', 'claude.exe'),
      ]
    : [
        join(home, '.local', 'bin', 'claude'),
        join(home, '.claude', 'local', 'claude'),
        '/opt/homebrew/bin/claude',
        '/usr/local/bin/claude',
        '/usr/bin/claude',
      ]
  // The usual places come first, in this order, since looking at them starts no process; a shell
  // is asked only when none of them exists.
  const known = places.find(existsSync)
  if (known) return known
  try {
    // "where" ends with an error when it finds nothing; run then rejects, and the catch below
    // makes that null.
    if (isWindows) return runnableAmong(await run('where', ['claude'], 5000))
    // The login shell knows the path that the person's own terminal has.
    const found = await run(process.env.SHELL || '/bin/sh', ['-lc', 'command -v claude'], 8000)
    // Start-up files of the shell may print text first: from "Welcome" and "/opt/x/claude" on two
    // lines, the last is taken. An alias is answered with its definition instead of a path, which
    // existsSync then turns away.
    const last = found.trim().split('\n').at(-1)?.trim()
    return last && existsSync(last) ? last : null
  } catch {
    return null
  }
}
