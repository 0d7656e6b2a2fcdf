import type { CompositionStore } from '../../model/store'
import type { Size } from '../stageContract'

/** One moment of one preview: what the looks of its layers are worked out from. */
export interface FrameContext {
  comp: CompositionStore
  timeMs: number
  /** In CSS pixels. */
  stage: Size
  /** Width by height of a medium; 16:9 until it is known. */
  mediaAspect(srcUrl: string | undefined): number
  isUnreadable(srcUrl: string | undefined): boolean
  filterId(kind: FilterKind, clipId: string): string
  /** Size of a title as last drawn, without room for effects. */
  inkSize(clipId: string): Size | undefined
}

/**
 * Grade of a clip; its look effects; shadows and glows; timed look effects; timed glitch; timed text effects.
 * Captures of the stage leave out "epvtfx", which they draw themselves.
 */
type FilterKind = 'epvgrade' | 'epvflash' | 'epvlook' | 'epvfx' | 'epvfxs' | 'epvfxg' | 'epvtfx'

/** Two previews of one project may stand in a page, so each has filters of its own. */
export function filterIds(preview: number) {
  return (kind: string, clipId: string) =>
    // Ids come from project files; what is left here needs no escaping, neither in markup nor in CSS.
    `${kind}-${clipId.replace(/[^\w-]/g, character => `_${character.charCodeAt(0)}_`)}-${preview}`
}

export const filterRefs = (ids: readonly string[]) => ids.map(id => `url(#${id})`).join(' ')
