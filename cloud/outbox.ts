import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const keptMs = 24 * 3_600_000

/** Stands in for mail and text messages: each one is printed and kept for a day as a file of its own. */
export class Outbox {
  constructor(
    readonly folder: string,
    private readonly print: (line: string) => void,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    for (const name of readdirSync(folder)) {
      const path = join(folder, name)
      if (Date.now() - statSync(path).mtimeMs > keptMs) rmSync(path, { force: true, recursive: true })
    }
  }

  send(to: string, subject: string, body: string): void {
    const name = `${new Date().toISOString().replaceAll(':', '-')}-${crypto.randomUUID().slice(0, 8)}.txt`
    writeFileSync(join(this.folder, name), `To: ${to}\nSubject: ${subject}\n\n${body}\n`, { mode: 0o600 })
    this.print(`Message to ${to}: ${subject}. ${body}`)
  }

  /** Removes what was sent to these addresses and phones. */
  forget(addressees: (string | null)[]): void {
    for (const name of readdirSync(this.folder)) {
      const path = join(this.folder, name)
      const to = /^To: (.*)/.exec(readFileSync(path, 'utf8'))?.[1] ?? null
      if (to !== null && addressees.includes(to)) rmSync(path, { force: true })
    }
  }
}
