import type { Ask, Subscribe } from './call'
import type { Refused } from './localRender'

export interface AgentTool {
  name: string
  title: string
  description: string
  inputSchema: Record<string, unknown>
  readOnly: boolean
  billed: boolean
}

interface AgentCatalogue {
  tools: AgentTool[]
  instructions: string
}

interface AgentCall {
  id: string
  name: string
  args: Record<string, unknown>
}

export type AgentAnswer =
  { ok: true; summary: string; data?: unknown } | { ok: false; summary: string; error?: string }

/** A finished render that the assistant wants written to a place it names. */
export interface SaveOutputRequest {
  destinationPath: string
  /** Only tells whether a file may be written there. */
  checkOnly?: boolean
  sourcePath?: string
  source?: { url: string; headers?: Record<string, string> }
}

type SaveOutputAnswer = { ok: true; path: string; sizeBytes: number } | Refused

interface AgentEndpoint {
  configPath: string
  bridgePath: string
  bridgeExists: boolean
  /** A window has published its tools and is still open. */
  ready: boolean
}

/** An assistant application on this machine. */
export interface AgentClient {
  id: string
  name: string
  detail: string
  installed: boolean
  connected: boolean
  needsRestart: boolean
  /** What a person can run or paste to connect it by hand. */
  manualCommand: string
  note?: string
}

export interface AgentClientSeen {
  name: string
  at: number
}

type AgentClientsAnswer =
  | { ok: true; clients: AgentClient[]; lastSeen: AgentClientSeen | null }
  | { ok: false; clients: []; error: string; lastSeen?: undefined }

export interface AgentConnection {
  ok: boolean
  needsRestart: boolean
  error?: string
}

export interface AgentCalls {
  'tovu:agent-ready': (catalogue: AgentCatalogue) => { ok: true }
  'tovu:agent-result': (answer: { id: string; result: AgentAnswer }) => void
  'tovu:agent-save-output': (request: SaveOutputRequest) => SaveOutputAnswer
  'tovu:agent-endpoint': () => AgentEndpoint
  'tovu:agent-clients': () => AgentClientsAnswer
  'tovu:agent-connect': (id: string) => AgentConnection
  'tovu:agent-disconnect': (id: string) => AgentConnection
}

export interface AgentPushes {
  'tovu:agent-call': AgentCall
}

export interface AgentMethods {
  /** Tool calls go to the window that published last. */
  ready: Ask<AgentCalls['tovu:agent-ready']>
  onCall: Subscribe<AgentCall>
  /** Throws when the result cannot be copied across. */
  reply(id: string, result: AgentAnswer): void
  saveOutput: Ask<AgentCalls['tovu:agent-save-output']>
  endpoint: Ask<AgentCalls['tovu:agent-endpoint']>
  clients: Ask<AgentCalls['tovu:agent-clients']>
  connect: Ask<AgentCalls['tovu:agent-connect']>
  disconnect: Ask<AgentCalls['tovu:agent-disconnect']>
}
