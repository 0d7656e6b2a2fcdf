/*
 * Passes a request for an application, named by its id, to the client that serves it, and adds
 * what the clients themselves do not track: whether the application still has to start again. That
 * is kept in #awaitRestart, which a successful connect fills, a disconnect or an introduction
 * empties, and a listing reads. The set lives in memory alone, so a new instance starts with
 * nothing waiting.
 */
import type { AgentClient, AgentClientSeen, AgentConnection } from '../../bridge/agent'
import { messageOf } from '../calls'
import { ClaudeCode } from './claudeCode'
import { ClaudeDesktop } from './claudeDesktop'
import type { ConnectorScript, HealReport } from './connectorScript'

/** The assistant applications of this machine, and their registrations of the editor. */
export class AssistantClients {
  lastSeen: AgentClientSeen | null = null
  readonly #clients: readonly (ClaudeCode | ClaudeDesktop)[]
  /** Registered a moment ago: the application learns of it when it starts again. */
  readonly #awaitRestart = new Set<string>()

  constructor(
    private readonly script: ConnectorScript,
    clients: readonly (ClaudeCode | ClaudeDesktop)[] = [new ClaudeCode(script), new ClaudeDesktop(script)],
  ) {
    this.#clients = clients
  }

  async listAgentClients(): Promise<AgentClient[]> {
    const clients = await Promise.all(this.#clients.map(client => client.describe()))
    // An id may still be waiting after its registration was removed from outside; without the
    // check of connected it would ask for a pointless restart.
    return clients.map(client => ({
      ...client,
      needsRestart: client.connected && this.#awaitRestart.has(client.id),
    }))
  }

  async connectAgentClient(id: string): Promise<AgentConnection> {
    const client = this.#clients.find(known => known.id === id)
    if (!client) return unknownClient(id)
    if (!this.script.bridgeExists) {
      const error =
        `The connector script is missing from this installation (looked for ${this.script.bridgePath}). ` +
        'Reinstalling Tovu-Mallo will restore it.'
      return { ok: false, needsRestart: false, error }
    }
    const connection = await client.connect()
    if (connection.ok) this.#awaitRestart.add(id)
    return connection
  }

  async disconnectAgentClient(id: string): Promise<AgentConnection> {
    this.#awaitRestart.delete(id)
    // The fallback applies only when no client has this id, since disconnect itself returns a
    // promise and never null.
    return this.#clients.find(known => known.id === id)?.disconnect() ?? unknownClient(id)
  }

  /** An assistant introduced itself: whichever it was, it has picked up its registration. */
  noteClientSeen(name: string): void {
    this.lastSeen = { name, at: Date.now() }
    this.#awaitRestart.clear()
  }

  /** Renews the registrations that point at an earlier place of the application. */
  async healAgentClients(): Promise<(HealReport & { id: string })[]> {
    const reports = []
    // One client after the other, last to first. toReversed makes a copy, so the order of a
    // listing stays as it was.
    for (const client of this.#clients.toReversed()) {
      const report = await this.#heal(client)
      reports.push({ id: client.id, ...report })
    }
    return reports
  }

  /**
   * A rejection, such as a tool that fails or runs out of time, becomes an "unknown" report, so
   * the remaining clients still get their turn. Without the script nothing is renewed, because the
   * new registration would point at a missing file.
   */
  async #heal(client: ClaudeCode | ClaudeDesktop): Promise<HealReport> {
    if (!this.script.bridgeExists) {
      return { outcome: 'unknown', error: 'the connector script is missing from this installation' }
    }
    return client.heal().catch((error: unknown) => ({ outcome: 'unknown', error: messageOf(error) }))
  }
}

const unknownClient = (id: string): AgentConnection => ({
  ok: false,
  needsRestart: false,
  error: `Unknown client "${id}".`,
})
