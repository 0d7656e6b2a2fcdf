/*
 * Turns one parsed JSON-RPC message into its response object, without knowing about HTTP. The
 * method picks a branch, the branch yields a result, an error or null, and the id is put back on
 * at the end. Tool calls reach the injected deps only while an editor is ready, and their answers
 * are reshaped into content blocks. Nothing is remembered between messages: tools and readiness
 * are read from deps each time.
 */
import type { AgentAnswer, AgentTool } from '../../bridge/agent'
import { fieldsOf, isRecord, textOr } from '../calls'

/**
 * Given in the introduction when the version taken from the client's params comes out empty.
 */
const DEFAULT_PROTOCOL = '2025-06-18'

/** The experimental one tells assistants that messages may come on the event channel. */
export const MCP_CAPABILITIES = {
  tools: { listChanged: true },
  experimental: { 'claude/channel': {} },
}

/** What the endpoint serves. */
export interface McpDeps {
  readonly tools: AgentTool[]
  readonly instructions: string
  /** An editor window is open and has published its tools. */
  readonly ready: boolean
  readonly appVersion: string
  /** Never rejects. */
  call(name: string, args: Record<string, unknown>): Promise<AgentAnswer>
  onClientSeen?(client: { name: string; version?: string }): void
}

/**
 * The error form is for protocol errors. A tool that fails still gives a result, which toolContent
 * marks with isError.
 */
type Reply = { result: object } | { error: { code: number; message: string } }

const invalidParams = (message: string): Reply => ({ error: { code: -32602, message } })

/** Answers one JSON-RPC message; null when it wants no answer. */
export async function handleMcpMessage(deps: McpDeps, message: unknown): Promise<object | null> {
  if (!isRecord(message)) {
    return { jsonrpc: '2.0', id: null, error: { code: -32600, message: 'A message must be an object.' } }
  }
  const reply = await replyTo(deps, message.method, fieldsOf(message.params))
  // A null reply passes straight through, so notifications get no envelope. Otherwise the sender's
  // id is echoed, or null when it has none.
  return reply && { jsonrpc: '2.0', id: message.id ?? null, ...reply }
}

async function replyTo(
  deps: McpDeps,
  method: unknown,
  params: Record<string, unknown>,
): Promise<Reply | null> {
  switch (method) {
    case 'initialize':
      return { result: introduction(deps, params) }
    case 'notifications/initialized':
    case 'notifications/cancelled':
      return null
    case 'ping':
      return { result: {} }
    case 'tools/list':
      return { result: { tools: deps.tools.map(listed) } }
    case 'tools/call':
      return callTool(deps, params)
    default:
      return { error: { code: -32601, message: `Unknown method "${String(method)}".` } }
  }
}

function introduction(deps: McpDeps, params: Record<string, unknown>) {
  const { name, version } = fieldsOf(params.clientInfo)
  if (typeof name === 'string' && name) deps.onClientSeen?.({ name, version: textOr(version, undefined) })
  return {
    protocolVersion: textOr(params.protocolVersion, '') || DEFAULT_PROTOCOL,
    capabilities: MCP_CAPABILITIES,
    serverInfo: { name: 'tovu-mallo', title: 'Tovu-Mallo', version: deps.appVersion },
    instructions: deps.instructions,
  }
}

function listed({ name, title, description, inputSchema, readOnly, billed }: AgentTool) {
  // A hint appears only when its flag is set: readOnly true with billed false gives just
  // readOnlyHint. With neither, annotations is an empty object.
  const annotations = {
    ...(readOnly && { readOnlyHint: true }),
    ...(billed && { openWorldHint: true }),
  }
  return { name, title, description, inputSchema, annotations }
}

async function callTool(deps: McpDeps, params: Record<string, unknown>): Promise<Reply> {
  const name = String(params.name ?? '')
  if (!name) return invalidParams('A tool name is required.')
  // Arguments left out or null count as an empty object, while a list is turned down.
  const args = params.arguments ?? {}
  if (!isRecord(args)) return invalidParams('The arguments must be an object.')
  if (deps.ready) return { result: toolContent(await deps.call(name, args)) }
  const summary = 'Tovu-Mallo is not open. Ask the user to launch it (and sign in) before editing a video.'
  return { result: toolContent({ ok: false, summary }) }
}

/** A tool's answer as assistants read it; a picture among its facts becomes one that they see. */
export function toolContent(answer: AgentAnswer) {
  // Data of a failed answer is dropped here, so the assistant reads its summary alone.
  const data = answer.ok ? answer.data : undefined
  const { dataUrl, mimeType } = fieldsOf(data)
  const isPicture = typeof dataUrl === 'string' && dataUrl.startsWith('data:')
  const content: object[] = [{ type: 'text', text: answer.summary }]
  if (isPicture) {
    // Takes what follows the first comma: 'data:image/png;base64,AAAA' gives 'AAAA'.
    const bytes = dataUrl.slice(dataUrl.indexOf(',') + 1)
    content.push({ type: 'image', data: bytes, mimeType: textOr(mimeType, 'image/png') })
  } else if (data !== undefined) {
    content.push({ type: 'text', text: JSON.stringify(data, null, 2) })
  }
  // A dataUrl keeps the data out of structuredContent, so the bytes of a picture are not sent
  // twice.
  return {
    content,
    ...(!answer.ok && { isError: true }),
    ...(data !== undefined && !dataUrl && { structuredContent: data }),
  }
}
