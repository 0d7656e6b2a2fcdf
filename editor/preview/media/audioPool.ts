import type { ElementDriver } from './elementDriver'

const MIN_SIZE = 8

/** Audio elements by clip, so that scrubbing back and forth does not load their sources again. */
export function createAudioPool(driver: ElementDriver) {
  /** From the least to the most recently used. */
  const elements = new Map<string, HTMLAudioElement>()

  function discard(clipId: string, element: HTMLAudioElement) {
    elements.delete(clipId)
    driver.discard(element, clipId)
  }

  return {
    take(clipId: string, srcUrl: string): HTMLAudioElement {
      const element = driver.elementFor('audio', srcUrl, elements.get(clipId))
      element.preload = 'auto'
      elements.delete(clipId)
      elements.set(clipId, element)
      return element
    },

    /** Silences what is not in use, and drops the oldest of it beyond a few. */
    release(inUse: ReadonlySet<string>) {
      const limit = Math.max(MIN_SIZE, 2 * inUse.size)
      for (const [clipId, element] of elements) {
        if (inUse.has(clipId)) continue
        if (elements.size > limit) discard(clipId, element)
        else driver.pause(element)
      }
    },

    clear() {
      for (const [clipId, element] of elements) discard(clipId, element)
    },
  }
}
