import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'

/** An assistant, played by the protocol's own client library. */
export interface Assistant {
  client: Client
  /** The facts of a tool's answer; a refusal is thrown. */
  call<Facts = Record<string, unknown>>(name: string, args?: Record<string, unknown>): Promise<Facts>
  /** What a tool says, refused or not. */
  says(name: string, args?: Record<string, unknown>): Promise<string>
  /** The picture of a tool's answer, as PNG. */
  look(name: string, args?: Record<string, unknown>): Promise<Buffer>
}

/** The client would give up after a minute; what hangs ends with its test. */
const withoutLimit = { timeout: 2 ** 31 - 1 }

/** Waits until the application's window has said what it can do. */
export async function connectOverHttp(dataDir: string): Promise<Assistant> {
  const { url, token } = JSON.parse(await readFile(join(dataDir, 'mcp.json'), 'utf8'))
  while (!(await (await fetch(new URL('/health', url))).json()).ready)
    await new Promise(resolve => setTimeout(resolve, 50))
  const headers = { authorization: `Bearer ${token}` }
  return connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
}

/** Through the program that assistant applications start. */
export function connectByScript(dataDir: string): Promise<Assistant> {
  return connect(
    new StdioClientTransport({
      command: process.execPath,
      args: [resolve('bin/tovu-mallo-mcp.js')],
      env: { TOVU_MALLO_MCP_CONFIG: join(dataDir, 'mcp.json') },
    }),
  )
}

async function connect(transport: Transport): Promise<Assistant> {
  const client = new Client({ name: 'test-assistant', version: '1.0.0' })
  await client.connect(transport)

  async function ask(name: string, args: Record<string, unknown> = {}): Promise<CallToolResult> {
    const request = { name, arguments: args }
    return (await client.callTool(request, undefined, withoutLimit)) as CallToolResult
  }
  const textOf = ({ content }: CallToolResult) => (content[0]?.type === 'text' ? content[0].text : '')

  return {
    client,
    async call<Facts>(name: string, args?: Record<string, unknown>) {
      const answer = await ask(name, args)
      if (answer.isError) throw new Error(textOf(answer))
      return answer.structuredContent as Facts
    },
    says: async (name, args) => textOf(await ask(name, args)),
    async look(name, args) {
      const answer = await ask(name, args)
      const picture = answer.content.find(block => block.type === 'image')
      if (picture?.type !== 'image') throw new Error(textOf(answer))
      return Buffer.from(picture.data, 'base64')
    },
  }
}
