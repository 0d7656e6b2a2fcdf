/*
 * Keeps the registration as one entry under mcpServers in a JSON settings file. connect and
 * disconnect each give rewrite a function that changes the parsed settings in place; rewrite
 * reads, applies it and writes the whole back, and reports a failure of reading or writing as a
 * result. describe and heal look through registeredArgs, which takes an unreadable file for one
 * without a registration, whereas rewrite refuses to touch such a file.
 */
import { existsSync } from 'node:fs'
import { chmod, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { AgentClient, AgentConnection } from '../../bridge/agent'
import { moveFile } from '../../media/moveFile'
import { fieldsOf, isRecord, messageOf } from '../calls'
import { writeDurably } from '../replaceFile'
import {
  SCRIPT_FILE,
  SERVER_NAME,
  staleScript,
  type ConnectorScript,
  type HealReport,
} from './connectorScript'

type Fields = Record<string, unknown>

/** Registers the editor in the assistant's settings file, and leaves everything else there as it is. */
export class ClaudeDesktop {
  readonly id = 'claude-desktop'

  constructor(
    private readonly script: ConnectorScript,
    private readonly configPath = desktopConfigPath(),
  ) {}

  async describe(): Promise<Omit<AgentClient, 'needsRestart'>> {
    const installed = existsSync(this.configPath) || desktopInstalled()
    // Only arguments that end in the connector script count, and one of them must exist on disk. A
    // registration that points at a place the application has left is therefore shown as not
    // connected until it is healed.
    const scripts = (await this.registeredArgs())?.filter(arg => arg.endsWith(SCRIPT_FILE)) ?? []
    const settings = { mcpServers: { [SERVER_NAME]: this.script.bridgeCommand() } }
    return {
      id: this.id,
      name: 'Claude Desktop',
      detail: 'The Claude app',
      installed,
      connected: installed && scripts.some(existsSync),
      manualCommand: JSON.stringify(settings, null, 2),
      ...(!installed && { note: 'Not found on this machine.' }),
    }
  }

  connect(): Promise<AgentConnection> {
    return this.rewrite(settings => {
      const servers = fieldsOf(settings.mcpServers)
      // Other servers are carried over, while an entry under the same name is replaced whole and
      // not merged.
      settings.mcpServers = { ...servers, [SERVER_NAME]: this.script.bridgeCommand() }
    })
  }

  disconnect(): Promise<AgentConnection> {
    return this.rewrite(settings => {
      // If there is no such entry nothing is deleted, but the file is written all the same.
      if (isRecord(settings.mcpServers)) delete settings.mcpServers[SERVER_NAME]
    })
  }

  async heal(): Promise<HealReport> {
    const args = await this.registeredArgs()
    if (!args) return { outcome: 'unregistered' }
    const was = staleScript(args)
    if (was === null) return { outcome: 'ok' }
    const { ok, error = '' } = await this.connect()
    return ok ? { outcome: 'healed', was, now: this.script.bridgePath } : { outcome: 'failed', was, error }
  }

  private async registeredArgs(): Promise<string[] | null> {
    const settings = await this.read().catch(() => null)
    const { args } = fieldsOf(fieldsOf(settings?.mcpServers)[SERVER_NAME])
    // Arguments in a file edited by hand may be numbers or other values; as strings they can all
    // be asked for their ending.
    return Array.isArray(args) ? args.map(String) : null
  }

  /** Rejects when there is a file that is no JSON. */
  private async read(): Promise<Fields> {
    const text = await readFile(this.configPath, 'utf8').catch((error: NodeJS.ErrnoException) => {
      // Only a missing file counts as empty settings, which lets connect create it. Any other
      // error is passed on, for otherwise rewrite would replace settings it could not read with
      // little more than its own entry.
      if (error.code === 'ENOENT') return '{}'
      throw error
    })
    return fieldsOf(JSON.parse(text))
  }

  private async rewrite(change: (settings: Fields) => void): Promise<AgentConnection> {
    let settings: Fields
    try {
      settings = await this.read()
    } catch {
      const error =
        `Claude Desktop's settings file could not be read as JSON, so it was left alone. ` +
        `Fix or remove ${this.configPath} and try again.`
      return { ok: false, needsRestart: false, error }
    }
    change(settings)
    try {
      await this.write(`${JSON.stringify(settings, null, 2)}\n`)
      return { ok: true, needsRestart: true }
    } catch (error) {
      const text = messageOf(error) || 'Could not write Claude Desktop’s settings.'
      return { ok: false, needsRestart: false, error: text }
    }
  }

  /**
   * Writes a second file beside the target and then moves it into place, so a failure while
   * writing leaves the old settings whole. The target is the file behind a link, and the
   * unfinished file lies in that file's folder, so the move stays within one folder.
   */
  private async write(text: string): Promise<void> {
    await mkdir(dirname(this.configPath), { recursive: true })
    // People keep their settings elsewhere and link to them.
    const path = await realpath(this.configPath).catch(() => this.configPath)
    // The mask drops the bits for the type of file: 0o100644 becomes 0o644. A file that does not
    // exist yet will be readable by its owner alone.
    const mode = await stat(path).then(
      found => found.mode & 0o777,
      () => 0o600,
    )
    const unfinished = `${path}.tovu-tmp`
    try {
      // Starts out closed to others and gets its final mode once the text is complete. If that
      // chmod fails, the file keeps the narrower 0600 and the change still goes through.
      await writeDurably(unfinished, text, 0o600)
      await chmod(unfinished, mode).catch(() => {})
      await moveFile(unfinished, path)
    } catch (error) {
      // With force it does not matter whether the unfinished file was ever made, so the first
      // error is the one that reaches rewrite.
      await rm(unfinished, { force: true })
      throw error
    }
  }
}

export function desktopConfigPath(): string {
  const file = 'claude_desktop_config.json'
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Claude', file)
  // An unset variable and an empty one both lead to the usual folder under the home directory.
  if (process.platform === 'win32')
    return join(process.env.APPDATA || join(homedir(), 'AppData', 'Roaming'), 'Claude', file)
  return join(homedir(), '.config', 'Claude', file)
}

/**
 * On systems other than macOS and Windows this is false, so there the settings file alone tells
 * whether the application is installed.
 */
function desktopInstalled(): boolean {
  if (process.platform === 'darwin') return existsSync('/Applications/Claude.app')
  if (process.platform !== 'win32') return false
  const local = process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local')
  return existsSync(join(local, 'AnthropicClaude')) || existsSync(join(local, 'Programs', 'claude'))
}
