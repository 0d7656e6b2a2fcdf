import { RENDER_FILTERS } from '../../bridge/renderPlan'

const longestGraph = 12_000_000
const allowed = new Set(RENDER_FILTERS)

/** How a graph names one of its plan's colour tables. */
export const tableName = /\{\{lut:([^}]*)\}/g
const anyTable = 'the-table'

/**
 * Answers the graph as text, or throws. A filter graph can read and write any file, so only filters that merely
 * compute are let through, and files only where the plan's own tables go.
 */
export function safeGraph(raw: unknown): string {
  const graph = String(raw ?? '')
  if (graph === '' || graph.length > longestGraph) throw new Error('filter graph missing or absurdly large')
  if (/[\0\r\n]/.test(graph)) throw new Error('filter graph contains control characters')
  const filters = filtersOf(graph.replace(/\{\{lut:[^}]*\}\}/g, anyTable))
  const commanded = filters.some(({ name }) => name === 'asendcmd')
  for (const { name, options } of filters) {
    if (!allowed.has(name)) throw new Error(`filter not allowed in a render: ${name}`)
    const refuse = () => {
      throw new Error(`filter may not use files: ${name}`)
    }
    // Newer versions load an option's value from a file when its name begins with a slash.
    if (options.some(option => /^[\w.]*\/[\w./]*\s*=/.test(option))) refuse()
    if (name === 'lut1d') {
      const files = options.filter(
        (option, place) => /^file\s*=/.test(option) || (place === 0 && !keyed(option)),
      )
      if (commanded || files.some(file => file.replace(/^file\s*=\s*/, '') !== anyTable)) refuse()
    }
    if (name === 'asendcmd') {
      const isCommands = (option: string, place: number) =>
        keyed(option) ? /^(c|commands)\s*=/.test(option) : place === 0
      if (!options.every(isCommands)) refuse()
    }
  }
  return graph
}

export function safeLabel(raw: unknown, name: string): string {
  const label = String(raw)
  if (!/^\[\w{1,64}\]$/.test(label)) throw new Error(`${name} is not a valid graph label`)
  return label
}

const keyed = (option: string) => /^\w+\s*=/.test(option)

interface Filter {
  name: string
  options: string[]
}

/** Reads a graph just as FFmpeg does, quotes and escapes included. */
function filtersOf(graph: string): Filter[] {
  const filters: Filter[] = []
  const text = new Tokens(graph)
  do {
    text.skipLabels()
    const name = text.take('=,;[').replace(/@.*$/, '')
    const options = text.skip('=') ? text.take('[],;') : ''
    filters.push({ name, options: optionsOf(options) })
    text.skipLabels()
  } while (text.skip(',') || text.skip(';'))
  if (!text.atEnd) throw new Error('filter graph can not be read')
  return filters
}

function optionsOf(text: string): string[] {
  const options: string[] = []
  const tokens = new Tokens(text)
  while (!tokens.atEnd) {
    options.push(tokens.take(':'))
    tokens.skip(':')
  }
  return options
}

class Tokens {
  #at = 0

  constructor(readonly text: string) {}

  get atEnd(): boolean {
    return this.#at >= this.text.length
  }

  skip(character: string): boolean {
    this.#skipBlanks()
    if (this.text[this.#at] !== character) return false
    this.#at++
    return true
  }

  skipLabels(): void {
    while (this.skip('[')) {
      this.take(']')
      this.skip(']')
    }
  }

  /** Everything up to one of the ends that is neither quoted nor escaped, freed of quotes and escapes. */
  take(ends: string): string {
    this.#skipBlanks()
    const { text } = this
    let taken = ''
    while (!this.atEnd && !ends.includes(text.charAt(this.#at))) {
      const character = text.charAt(this.#at++)
      if (character === '\\' && !this.atEnd) taken += text.charAt(this.#at++)
      else if (character === "'") {
        const closing = text.indexOf("'", this.#at)
        const end = closing < 0 ? text.length : closing
        taken += text.slice(this.#at, end)
        this.#at = end + 1
      } else taken += character
    }
    return taken.trimEnd()
  }

  #skipBlanks() {
    while (/^[ \t]$/.test(this.text.charAt(this.#at))) this.#at++
  }
}
