import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunningApp } from './app'

type Device = Pick<RunningApp, 'dataDir'>

/** What a crash would leave of this device's projects: their copies and what has changed since, as text. */
export async function keptProjects({ dataDir }: Device): Promise<string> {
  const vault = join(dataDir, 'project-vault')
  const folders = await readdir(vault).catch(() => [])
  const files = folders.flatMap(folder => [
    join(vault, folder, 'current.json'),
    join(vault, folder, 'added.jsonl'),
  ])
  return (await Promise.all(files.map(textOf))).join('\n')
}

/** What a crash would leave in the application's small store. */
export async function keptValue({ dataDir }: Device, key: string): Promise<string> {
  const values: Record<string, string> = JSON.parse(await textOf(join(dataDir, 'tovu-mallo-store.json')))
  return values[key] ?? ''
}

const textOf = (path: string) => readFile(path, 'utf8').catch(() => '')
