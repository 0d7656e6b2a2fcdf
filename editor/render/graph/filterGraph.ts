import type { RenderInput } from '../../../bridge/renderPlan'
import { TO_RGB, TO_YUV } from './colourSpace'

/** Filters in a row; empty ones drop out. */
export type Filters = readonly (string | false | null | undefined)[]

const THERE_AND_BACK = `${TO_YUV},${TO_RGB},`

/** One step's filter graph while it is written. Streams are known by their labels, brackets included. */
export class FilterGraph {
  readonly inputs: RenderInput[] = []
  private readonly places = new Map<string, number>()
  private readonly statements: string[] = []
  private labels = 0

  video(input: RenderInput): string {
    return `[${this.place(input)}:v]`
  }

  /** A picture as a stream of one frame. */
  still(source: number): string {
    return this.video({ source, loopImage: true, durS: 0.01 })
  }

  audio(input: RenderInput): string {
    return `[${this.place(input)}:a]`
  }

  /** Runs streams through a row of filters and answers the label of what comes out. */
  chain(streams: string | readonly string[], filters: Filters, output?: string): string {
    const row = filters.filter(Boolean).join(',').replaceAll(THERE_AND_BACK, '')
    if (!row && !output && typeof streams === 'string') return streams
    const result = output ?? this.label()
    this.statements.push(`${[streams].flat().join('')}${row || 'null'}${result}`)
    return result
  }

  /** A stream can be read only once; this makes two of it. */
  split(stream: string): [string, string] {
    const [a = '', b = ''] = this.copies(stream, 2)
    return [a, b]
  }

  copies(stream: string, count: number, filter: 'split' | 'asplit' = 'split'): string[] {
    const copies = Array.from({ length: count }, () => this.label())
    this.statements.push(`${stream}${filter}=${count}${copies.join('')}`)
    return copies
  }

  toString(): string {
    return this.statements.join(';')
  }

  private place(input: RenderInput): number {
    const key = JSON.stringify(input)
    const known = this.places.get(key)
    if (known !== undefined) return known
    this.places.set(key, this.inputs.length)
    return this.inputs.push(input) - 1
  }

  private label(): string {
    return `[s${this.labels++}]`
  }
}
