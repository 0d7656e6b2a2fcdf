import { readFile } from 'node:fs/promises'
import { moveFile } from '../media/moveFile'
import { replaceFile } from './replaceFile'

/** How long a change may be missing on the disk. Whoever can't wait calls `flush`. */
const longestWaitMs = 300

/** The small store of texts that outlives the application. It holds the session, so only its owner may read it. */
export class KeyValueStore {
  readonly #path: string
  readonly #values: Map<string, string>
  #changed = false
  #timer: NodeJS.Timeout | undefined
  #writing = Promise.resolve()

  private constructor(path: string, values: Map<string, string>) {
    this.#path = path
    this.#values = values
  }

  static async open(path: string): Promise<KeyValueStore> {
    return new KeyValueStore(path, await readValues(path))
  }

  get(key: string): string | undefined {
    return this.#values.get(key)
  }

  entries(): [string, string][] {
    return [...this.#values]
  }

  /** An empty value deletes the key. Bursts of changes are written together. */
  set(key: string, value: string): void {
    if ((this.#values.get(key) ?? '') === value) return
    if (value === '') this.#values.delete(key)
    else this.#values.set(key, value)
    this.#changed = true
    this.#timer ??= setTimeout(() => void this.flush(), longestWaitMs)
  }

  /** Writes what has not been written. What fails is tried again with the next change. */
  flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#writing = this.#writing.then(async () => {
      if (!this.#changed) return
      this.#changed = false
      try {
        await replaceFile(this.#path, JSON.stringify(Object.fromEntries(this.#values)), 0o600)
      } catch (error) {
        this.#changed = true
        console.error(`The settings could not be written: ${String(error)}`)
      }
    })
    return this.#writing
  }
}

async function readValues(path: string): Promise<Map<string, string>> {
  try {
    const content: unknown = JSON.parse(await readFile(path, 'utf8'))
    if (typeof content !== 'object' || content === null || Array.isArray(content))
      throw new Error('not a record')
    return new Map(
      Object.entries(content).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    )
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') await setAside(path, error)
    return new Map()
  }
}

/** An unreadable store may hold what its owner misses: keep it beside the new one. */
async function setAside(path: string, reason: unknown) {
  const kept = `${path}.unreadable-${Date.now()}`
  console.error(`The settings could not be read and are kept as ${kept}: ${String(reason)}`)
  await moveFile(path, kept).catch(() => {})
}
