import { getCurrentScope, watch } from 'vue'
import type { CompositionStore } from '../../model/store'
import { pictureAspect } from '../../render/capture/pictureAspect'
import { atMostAtOnce } from '../../services/atMostAtOnce'
import { backgroundGate } from '../../services/backgroundWork'

/**
 * Finds out the shape of every picture: by it one that leaves the main layer keeps its size, also when the stage has
 * not shown it yet.
 */
export function learnShapes(comp: CompositionStore): void {
  const scope = getCurrentScope()
  const inTurn = atMostAtOnce(2)
  const asked = new Set<string>()
  watch(
    () => new Map(comp.composition.clips.map(clip => [clip.srcUrl, clip])),
    clips => {
      for (const [srcUrl, clip] of clips) {
        if (!srcUrl || asked.has(srcUrl)) continue
        asked.add(srcUrl)
        void inTurn(async () => {
          await backgroundGate()
          if (scope?.active) await pictureAspect(clip)
        })
      }
    },
    { immediate: true },
  )
}
