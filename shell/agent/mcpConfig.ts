import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { moveFile } from '../../media/moveFile'
import { isRecord } from '../calls'
import { writeDurably } from '../replaceFile'

/** Tells assistants on this machine where to connect, and with which token. */
export const MCP_CONFIG_PATH = resolve(
  process.env.TOVU_MALLO_MCP_CONFIG || join(homedir(), '.tovu-mallo', 'mcp.json'),
)

export async function readMcpConfig(path = MCP_CONFIG_PATH): Promise<Record<string, unknown>> {
  try {
    const content: unknown = JSON.parse(await readFile(path, 'utf8'))
    return isRecord(content) ? content : {}
  } catch {
    return {}
  }
}

let lastWrite: Promise<unknown> = Promise.resolve()

/** Lays these fields over what the file holds. Nobody but its owner can read it at any moment. */
export function writeMcpConfig(patch: Record<string, unknown>, path = MCP_CONFIG_PATH): Promise<void> {
  const writing = lastWrite.then(async () => {
    const config = { ...(await readMcpConfig(path)), ...patch, updatedAt: new Date().toISOString() }
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    const unfinished = `${path}.${randomUUID()}`
    try {
      await writeDurably(unfinished, JSON.stringify(config, null, 2), 0o600)
      await moveFile(unfinished, path)
    } catch (error) {
      await rm(unfinished, { force: true })
      throw error
    }
  })
  lastWrite = writing.catch(() => {})
  return writing
}
