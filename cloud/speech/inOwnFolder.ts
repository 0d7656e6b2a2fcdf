import { mkdtemp, rm } from 'node:fs/promises'

/** Does work with a new folder, whose path begins with `prefix` and which is gone afterwards. */
export async function inOwnFolder<Answer>(
  prefix: string,
  work: (folder: string) => Promise<Answer>,
): Promise<Answer> {
  const folder = await mkdtemp(prefix)
  try {
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
