import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { animateReplayCount, isAnimateLive } from '../../render/animate/animateViews'
import { animateDocumentFor, resolveAnimateAssetUrl } from '../../render/animate/blockDocuments'
import type { AnimationView } from '../stageContract'

const isSame = (before: readonly unknown[], now: readonly unknown[]) =>
  before.length === now.length && before.every((value, i) => value === now[i])

/** Builds a document again only when it changed, so that an animation on the stage plays on. */
export function createAnimationViews(comp: CompositionStore) {
  const built = new Map<string, { sources: unknown[]; doc: string; builds: number }>()

  return {
    /** Whether a clip shows its document, and not footage made from it. */
    shows({ id, sourceType, animate }: EditorClip): boolean {
      if (!animate) return false
      return sourceType === 'animate' || (isAnimateLive(id) && animate.html !== animate.renderedHtml)
    },

    /** Null for a block without a document yet. */
    of(clip: EditorClip, boxWidth: number): AnimationView | null {
      const { animate } = clip
      if (!animate?.html.trim()) return null
      const { html, width, height, assets } = animate
      const places = assets.flatMap(asset => [asset.token, resolveAnimateAssetUrl(comp, asset)])
      const sources = [width, height, html, ...places]
      let entry = built.get(clip.id)
      if (!entry || !isSame(entry.sources, sources)) {
        const doc = animateDocumentFor(comp, clip)
        entry = { sources, doc, builds: (entry?.builds ?? 0) + 1 }
        built.set(clip.id, entry)
      }
      const key = [clip.id, entry.builds, animateReplayCount(clip.id)].join(':')
      return { doc: entry.doc, width, height, scale: boxWidth / Math.max(1, width), key }
    },
  }
}
export type AnimationViews = ReturnType<typeof createAnimationViews>
