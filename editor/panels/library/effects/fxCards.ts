import type { FxCatalogEntry, FxLayer } from '../../../model/fx/entry'
import type { FxParamValue } from '../../../model/types'

/** What the selection offers for effects. */
export type FxTarget = FxLayer | 'audio' | 'none'

/** Asks for an effect on the selected clip, or a transition on the nearest cut. */
export interface FxApplyRequest {
  key: string
  params: Record<string, FxParamValue>
}

const LAYER_NAMES: Record<FxLayer, string> = {
  main: 'the main video',
  video: 'an overlay',
  text: 'a text',
  shape: 'a shape',
}

/** Why an entry can't be applied now; null when it can. */
export function fxObstacle({ kind, layers }: FxCatalogEntry, target: FxTarget): string | null {
  if (kind === 'transition') return null
  if (target === 'none') return 'Select a clip first'
  if (target === 'audio') return 'Not for sound'
  return layers.includes(target) ? null : `For ${layers.map(layer => LAYER_NAMES[layer]).join(', ')}`
}

export function shortDescription(description: string): string {
  const first = description.split(/(?<=\.)\s/, 1)[0] ?? ''
  return first.length > 110 ? `${first.slice(0, 107).trimEnd()}…` : first
}

export function pictureKind({ kind, layers }: FxCatalogEntry, target: FxTarget): 'cut' | 'text' | 'video' {
  if (kind === 'transition') return 'cut'
  const isForFootage = layers.includes('main') || layers.includes('video')
  return isForFootage && target !== 'text' && target !== 'shape' ? 'video' : 'text'
}
