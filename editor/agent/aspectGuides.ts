import { ASPECT_PRESETS } from '../model/aspects'
import type { CompositionStore } from '../model/store'
import type { AspectGuide } from '../render/capture/aspectOverlays'
import { keysOf } from './schema'
import { refuseTool } from './toolRecord'

/** The crops to draw over a picture: those asked for, else those that the project is also built for. */
export function aspectGuidesFor(comp: CompositionStore, asked: unknown): AspectGuide[] {
  const keys = Array.isArray(asked)
    ? asked.filter(key => typeof key === 'string')
    : (comp.composition.extraAspects ?? [])
  return keys.map(key => {
    const { width, height } =
      ASPECT_PRESETS.find(preset => preset.key === key) ??
      refuseTool(`"${key}" is not an aspect this build knows. Try: ${keysOf(ASPECT_PRESETS).join(', ')}.`)
    return { key, ratio: width / height }
  })
}
