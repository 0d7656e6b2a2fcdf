import { editorStorage } from '../storage'

/** A list of records kept as text in the application's storage. Change it by writing a new list. */
export class StoredList<T extends object> {
  private text = ''
  private parsed: readonly T[] = []

  constructor(
    private readonly key: string,
    private readonly isRecord: (value: Partial<T>) => value is T,
  ) {}

  /** What can't be read counts as absent. */
  read(): readonly T[] {
    const text = this.storedText()
    if (text !== this.text) {
      this.parsed = this.parse(text)
      this.text = text
    }
    return this.parsed
  }

  write(list: readonly T[]): void {
    try {
      editorStorage().set(this.key, list.length ? JSON.stringify(list) : '')
    } catch {
      // the caller's own copy serves until the page ends
    }
  }

  private storedText(): string {
    try {
      return editorStorage().get(this.key) ?? ''
    } catch {
      return ''
    }
  }

  private parse(text: string): T[] {
    try {
      const list: unknown = JSON.parse(text || '[]')
      if (!Array.isArray(list)) return []
      return list.filter(
        (value: unknown): value is T => typeof value === 'object' && value !== null && this.isRecord(value),
      )
    } catch {
      return []
    }
  }
}
