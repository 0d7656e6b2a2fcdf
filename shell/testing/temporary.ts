/*
 * Gives tests a fresh folder and a store, both tied to the end of the running test.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { KeyValueStore } from '../keyValueStore'

/** A folder that lasts as long as the test. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'shell-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

export async function storeIn(folder: string): Promise<KeyValueStore> {
  const store = await KeyValueStore.open(join(folder, 'store.json'))
  // Vitest runs these hooks last first, so the flush precedes the removal of a folder made
  // earlier.
  onTestFinished(() => store.flush())
  return store
}
