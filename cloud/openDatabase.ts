import { copyFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { copyNumberIn, Database, DamagedDatabase } from './database'
import { changesBehindDamage } from './writeAheadLog'

export interface OpenedDatabase {
  db: Database
  damage: Damage | null
}

/** Where the damaged data is kept, and what took its place. */
export type Damage = { keptAs: string } & (
  | { place: 'copy'; copyFromMs: number }
  | { place: 'nothing' }
  /** Only the last changes are lost, and there is no newer copy. */
  | { place: 'state before' }
)

const copyOf = (path: string) => `${path}.copy`

/** Opens the database. A damaged one is set aside, and its last copy takes its place, or an empty one. */
export function openDatabase(path: string, now: () => number): OpenedDatabase {
  const copy = copyOf(path)
  const log = `${path}-wal`
  const keptAs = `${path}.damaged-${now()}`
  const isLogDamaged = changesBehindDamage(log) > 0
  if (isLogDamaged) copyFileSync(log, `${keptAs}-wal`) // opening the database writes over it
  const db = openSound(path)
  const damage: Damage | null = isLogDamaged ? { keptAs: `${keptAs}-wal`, place: 'state before' } : null
  // Only a database that lost changes can be behind its own copy.
  if (db && !(existsSync(copy) && copyNumberIn(copy) > db.copyNumber)) return { db, damage }

  db?.close()
  for (const part of ['', '-wal', '-shm']) {
    if (existsSync(path + part)) renameSync(path + part, keptAs + part)
  }
  try {
    copyFileSync(copy, path)
    return { db: new Database(path), damage: { keptAs, place: 'copy', copyFromMs: statSync(copy).mtimeMs } }
  } catch {
    rmSync(path, { force: true })
    if (db) renameSync(keptAs, path) // the copy is worse
    return { db: new Database(path), damage: db ? damage : { keptAs, place: 'nothing' } }
  }
}

/** Null when it is damaged, or gone although there is a copy of it. */
function openSound(path: string): Database | null {
  const isLost = (!existsSync(path) || statSync(path).size === 0) && existsSync(copyOf(path))
  try {
    return isLost ? null : new Database(path)
  } catch (error) {
    if (error instanceof DamagedDatabase) return null
    throw error
  }
}

/** Keeps a copy that `openDatabase` can fall back on. */
export async function copyDatabase(db: Database, path: string): Promise<void> {
  const unfinished = `${copyOf(path)}.tmp`
  await db.copyTo(unfinished)
  renameSync(unfinished, copyOf(path))
}
