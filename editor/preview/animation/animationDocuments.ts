import type { InjectionKey } from 'vue'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import type { AnimationView } from '../stageContract'

/** Where the preview gets the documents of animation blocks from. Provide it above the preview. */
export interface AnimationDocuments {
  /** The whole document, with its assets in place. */
  documentFor(comp: CompositionStore, clip: EditorClip): string
  /** Whether a rendered block plays its document in place of its footage. */
  isLive(clipId: string): boolean
  /** Goes up whenever the animation should begin again. */
  replayCount(clipId: string): number
}

export const animationDocumentsKey: InjectionKey<AnimationDocuments> = Symbol('animation documents')

/** Shows documents as they were written. */
export const plainDocuments: AnimationDocuments = {
  documentFor: (_comp, clip) => clip.animate?.html ?? '',
  isLive: () => false,
  replayCount: () => 0,
}

const isSame = (before: readonly unknown[], now: readonly unknown[]) =>
  before.length === now.length && before.every((value, i) => value === now[i])

/** Builds a document again only when it changed, so that an animation on the stage plays on. */
export function createAnimationViews(comp: CompositionStore, documents: AnimationDocuments) {
  const built = new Map<string, { sources: unknown[]; doc: string; builds: number }>()

  return {
    /** Whether a clip shows its document, and not footage made from it. */
    shows({ id, sourceType, animate }: EditorClip): boolean {
      if (!animate) return false
      return sourceType === 'animate' || (documents.isLive(id) && animate.html !== animate.renderedHtml)
    },

    /** Null for a block without a document yet. */
    of(clip: EditorClip, boxWidth: number): AnimationView | null {
      const { animate } = clip
      if (!animate?.html.trim()) return null
      const { html, width, height, assets } = animate
      const sources = [width, height, html, ...assets.flatMap(({ token, url }) => [token, url])]
      let entry = built.get(clip.id)
      if (!entry || !isSame(entry.sources, sources)) {
        const doc = documents.documentFor(comp, clip)
        entry = { sources, doc, builds: (entry?.builds ?? 0) + 1 }
        built.set(clip.id, entry)
      }
      const key = [clip.id, entry.builds, documents.replayCount(clip.id)].join(':')
      return { doc: entry.doc, width, height, scale: boxWidth / Math.max(1, width), key }
    },
  }
}
export type AnimationViews = ReturnType<typeof createAnimationViews>
