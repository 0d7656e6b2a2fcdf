import type { RenderLut, RenderSource } from '../../../bridge/renderPlan'
import type { EditorClip } from '../../model/types'
import type { RenderPlanOptions, SourceAddress } from './planOptions'

/** The media of a plan, each listed once however many clips and steps use it. */
export class SourceList {
  readonly list: RenderSource[] = []
  private readonly places = new Map<string, number>()

  constructor(private readonly options: RenderPlanOptions) {}

  footage(clip: EditorClip): number {
    const address = footageAddress(clip, this.options)
    if (!address) throw new Error(`No address for clip ${clip.id}`)
    const label = clip.label || 'clip'
    const still = this.options.sourceDims?.[clip.id]?.still
    if (still) return this.place(`still:${address.url}`, { data: still, label })
    return this.place(`url:${address.url}`, { ...address, label })
  }

  pattern(key: string): number {
    const label = `pattern-${key.replace(/[^\da-z]+/gi, '-')}`
    return this.place(`pattern:${key}`, { data: this.options.patterns?.[key] ?? '', label })
  }

  /** A picture that the page has drawn, by its place among the overlays, and where in its file it lies. */
  overlay(place: number): { source: number; x: number; y: number } {
    const { textOverlays, sheets } = this.options
    const onSheet = sheets?.places[place]
    if (onSheet) {
      const { sheet, x, y } = onSheet
      const data = sheets?.pictures[sheet] ?? ''
      return { source: this.place(`sheet:${sheet}`, { data, label: `titles-${sheet + 1}` }), x, y }
    }
    const data = textOverlays?.[place]?.data ?? ''
    return { source: this.place(`picture:${data}`, { data, label: `title-${place + 1}` }), x: 0, y: 0 }
  }

  private place(key: string, source: RenderSource): number {
    const known = this.places.get(key)
    if (known !== undefined) return known
    this.places.set(key, this.list.length)
    return this.list.push(source) - 1
  }
}

/** Cloud footage that has no address yet is good enough for a check. */
function isPending({ orgFileId }: EditorClip, { assumeAssets }: RenderPlanOptions): boolean {
  return Boolean(assumeAssets && orgFileId && !orgFileId.startsWith('local:'))
}

export function footageAddress(clip: EditorClip, options: RenderPlanOptions): SourceAddress | null {
  const given = options.sourceUrls?.[clip.id]
  if (given) return given
  if (clip.srcUrl) return { url: clip.srcUrl }
  return isPending(clip, options) ? { url: `tovu-pending://${clip.orgFileId}` } : null
}

/** Colour tables of a plan. */
export class LutList {
  readonly list: RenderLut[] = []

  /** The table's name within a graph; the runner puts the path of its file there. */
  placeholder(cube: string): string {
    let table = this.list.find(known => known.cube === cube)
    if (!table) {
      table = { id: `table-${this.list.length + 1}`, cube }
      this.list.push(table)
    }
    return `{{lut:${table.id}}}`
  }
}
