import { copyFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { Database, DamagedDatabase } from './database'

export interface OpenedDatabase {
  db: Database
  /** Set when the database was damaged: where it is kept, and from when the copy is that took its place, if any. */
  damage: { keptAs: string; copyFromMs: number | null } | null
}

const copyOf = (path: string) => `${path}.copy`

/** Opens the database. A damaged one is set aside, and its last copy takes its place, or an empty one. */
export function openDatabase(path: string, now: () => number): OpenedDatabase {
  const copy = copyOf(path)
  const isLost = (!existsSync(path) || statSync(path).size === 0) && existsSync(copy)
  try {
    if (!isLost) return { db: new Database(path), damage: null }
  } catch (error) {
    if (!(error instanceof DamagedDatabase)) throw error
  }
  const keptAs = `${path}.damaged-${now()}`
  for (const part of ['', '-wal', '-shm']) if (existsSync(path + part)) renameSync(path + part, keptAs + part)
  try {
    copyFileSync(copy, path)
    return { db: new Database(path), damage: { keptAs, copyFromMs: statSync(copy).mtimeMs } }
  } catch {
    rmSync(path, { force: true })
    return { db: new Database(path), damage: { keptAs, copyFromMs: null } }
  }
}

/** Keeps a copy that `openDatabase` can fall back on. */
export async function copyDatabase(db: Database, path: string): Promise<void> {
  const unfinished = `${copyOf(path)}.tmp`
  await db.copyTo(unfinished)
  renameSync(unfinished, copyOf(path))
}
