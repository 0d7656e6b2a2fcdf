import type { RoleName } from '../stageContract'
import type { ElementDriver } from './elementDriver'
import type { MediaAspects } from './mediaAspects'

/**
 * Two video elements for each layer that shows media or is about to. They belong to the layer's places, not to
 * clips, so a cut needs no new element.
 */
export function createVideoElements(driver: ElementDriver, aspects: MediaAspects) {
  const elements = new Map<string, HTMLVideoElement>()

  const keyOf = (trackId: string, role: RoleName) => `${trackId}:${role}`

  function prepare(video: HTMLVideoElement): void {
    video.className = 'epv-media'
    video.playsInline = true
    video.preload = 'auto'
    video.disableRemotePlayback = true
    video.onerror = () => {
      const srcUrl = driver.sourceOf(video)
      if (srcUrl) void aspects.noteFailure(srcUrl)
    }
    video.onloadedmetadata = () => aspects.learn(driver.sourceOf(video), video.videoWidth, video.videoHeight)
  }

  function discard(key: string) {
    const element = elements.get(key)
    elements.delete(key)
    if (element) driver.discard(element, key)
  }

  return {
    keyOf,
    find: (trackId: string, role: RoleName) => elements.get(keyOf(trackId, role)),
    ensure(trackId: string, role: RoleName, srcUrl: string): HTMLVideoElement {
      const key = keyOf(trackId, role)
      const known = elements.get(key)
      const element = driver.elementFor('video', srcUrl, known)
      if (element !== known) prepare(element)
      elements.set(key, element)
      return element
    },
    /** Discards the elements of all other layers. */
    keepOnly(trackIds: ReadonlySet<string>) {
      for (const key of elements.keys()) if (!trackIds.has(key.slice(0, -2))) discard(key)
    },
    clear() {
      for (const key of elements.keys()) discard(key)
    },
  }
}
