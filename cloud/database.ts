import Sqlite from 'better-sqlite3'
import { closeSync, openSync, readSync, rmSync } from 'node:fs'
import { migrations } from './migrations'

type Value = string | number | null
type Values = Value[] | [Record<string, Value>]

export class DamagedDatabase extends Error {}

/** The place of `application_id` in a database file. */
const copyNumberAt = 68

/** The number of a copy that nobody has opened. */
export function copyNumberIn(path: string): number {
  const number = Buffer.alloc(4)
  const file = openSync(path, 'r')
  readSync(file, number, 0, number.length, copyNumberAt)
  closeSync(file)
  return number.readInt32BE()
}

/** SQLite with prepared statements kept by their text. Columns are named as the records they fill. */
export class Database {
  private readonly sqlite: Sqlite.Database
  private readonly prepared = new Map<string, Sqlite.Statement>()

  constructor(path: string) {
    closeSync(openSync(path, 'a', 0o600)) // SQLite gives its side files the rights of this one
    this.sqlite = new Sqlite(path)
    this.check(path)
    this.sqlite.pragma('journal_mode = WAL')
    this.sqlite.pragma('synchronous = FULL')
    this.sqlite.pragma('foreign_keys = ON')
    this.sqlite.pragma('secure_delete = ON')
    this.migrate()
  }

  get<Row>(sql: string, ...values: Values): Row | undefined {
    return this.statement(sql).get(...values) as Row | undefined
  }

  all<Row>(sql: string, ...values: Values): Row[] {
    return this.statement(sql).all(...values) as Row[]
  }

  /** Answers how many rows changed. */
  run(sql: string, ...values: Values): number {
    return this.statement(sql).run(...values).changes
  }

  insert(table: string, row: Record<string, Value>): void {
    const names = Object.keys(row)
    this.run(`INSERT INTO ${table} (${names.join()}) VALUES (${names.map(name => `@${name}`).join()})`, row)
  }

  /** All of it or, when it throws, nothing. */
  atOnce<T>(work: () => T): T {
    return this.sqlite.transaction(work).immediate()
  }

  /** Deleted rows are overwritten in the file; this also clears the log that still holds them. */
  wipeDeleted(): void {
    this.sqlite.pragma('wal_checkpoint(TRUNCATE)')
  }

  /** Rises with every copy, which carries it too: a database behind its copy has lost changes. */
  get copyNumber(): number {
    return Number(this.sqlite.pragma('application_id', { simple: true }))
  }

  /** The content at one moment, while others go on writing. */
  async copyTo(path: string): Promise<void> {
    this.sqlite.pragma(`application_id = ${this.copyNumber + 1}`)
    rmSync(path, { force: true })
    closeSync(openSync(path, 'w', 0o600))
    await this.sqlite.backup(path)
  }

  /** Moves on with every change. */
  get changes(): number {
    return this.get<{ changes: number }>('SELECT total_changes() AS changes')?.changes ?? 0
  }

  close(): void {
    this.sqlite.close()
  }

  private statement(sql: string): Sqlite.Statement {
    const known = this.prepared.get(sql)
    if (known) return known
    const statement = this.sqlite.prepare(sql)
    this.prepared.set(sql, statement)
    return statement
  }

  private check(path: string): void {
    let found: unknown
    try {
      found = this.sqlite.pragma('quick_check(1)', { simple: true })
    } catch (error) {
      const { code = '', message } = error as NodeJS.ErrnoException
      if (!/^SQLITE_(CORRUPT|NOTADB)/.test(code)) throw error
      found = message
    }
    if (found === 'ok') return
    this.sqlite.close()
    throw new DamagedDatabase(`${path}: ${String(found)}`)
  }

  private migrate(): void {
    const version = Number(this.sqlite.pragma('user_version', { simple: true }))
    if (version > migrations.length)
      throw new Error(
        `The data folder was written by a newer version (${version}, known: ${migrations.length}).`,
      )
    for (const [index, sql] of migrations.entries()) {
      if (index < version) continue
      this.atOnce(() => {
        this.sqlite.exec(sql)
        this.sqlite.pragma(`user_version = ${index + 1}`)
      })
    }
  }
}
