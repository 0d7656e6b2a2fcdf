import { readFile, rm } from 'node:fs/promises'
import { isRecord } from './calls'
import type { KeyValueStore } from './keyValueStore'

const sessionKey = 'tovu-mallo-session'

/** Takes the first session from a file that whoever starts the application left for it. It serves once. */
export async function seedStore(store: KeyValueStore, path: string): Promise<void> {
  const text = await readFile(path, 'utf8').catch(() => null)
  if (text === null) return
  await rm(path, { force: true })
  if (store.get(sessionKey)) return
  const values: unknown = JSON.parse(text)
  if (!isRecord(values)) throw new TypeError('The first values of the store are no record.')
  for (const [key, value] of Object.entries(values)) {
    if (typeof value === 'string') store.set(key, value)
  }
}
