import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** The name under which assistants know the editor. */
export const SERVER_NAME = 'tovu-mallo'
export const SCRIPT_FILE = 'tovu-mallo-mcp.js'
/** Makes a packaged application run the script it is given in place of starting. Node does so in any case. */
export const SCRIPT_MODE = 'TOVU_SCRIPT_MODE'

interface BridgeCommand {
  command: string
  args: string[]
  env: Record<string, string>
}

/** The small program that an assistant starts to reach the editor. */
export class ConnectorScript {
  readonly bridgePath: string

  constructor(
    appDir: string,
    readonly program = process.execPath,
  ) {
    this.bridgePath = join(appDir, 'bin', SCRIPT_FILE)
  }

  get bridgeExists(): boolean {
    return existsSync(this.bridgePath)
  }

  bridgeCommand(): BridgeCommand {
    return { command: this.program, args: [this.bridgePath], env: { [SCRIPT_MODE]: '1' } }
  }
}

/** What became of a registration at the start of the application. */
export type HealReport =
  | { outcome: 'ok' | 'unregistered' }
  | { outcome: 'unknown'; error?: string }
  | { outcome: 'healed'; was: string; now: string }
  | { outcome: 'failed'; was: string; error: string }

/** Among the places that a registration names: the missing script, or null when one is there or none is named. */
export function staleScript(places: readonly string[]): string | null {
  const scripts = places.filter(place => place.endsWith(SCRIPT_FILE))
  return scripts.some(existsSync) ? null : (scripts[0] ?? null)
}
