import { playableUrl } from '../../services/mediaAddress'

const localMediaOrigin = new URL(playableUrl('tovu-local://')).origin

/**
 * Whether the page may process an element's sound. The browser turns that of other origins into silence, except
 * where they allow it, as our host of local media does.
 */
export function isRoutableSource(element: HTMLMediaElement): boolean {
  return isRoutableAddress(sourceOf(element), element.crossOrigin === 'anonymous')
}

/** The same for an address, and whether it is asked for with its host's consent. */
export function isRoutableAddress(address: string, withConsent: boolean): boolean {
  if (/^(blob|data):/.test(address)) return true
  if (!URL.canParse(address, location.href)) return false
  const { origin } = new URL(address, location.href)
  return origin === location.origin || (origin === localMediaOrigin && withConsent)
}

export const sourceOf = (element: HTMLMediaElement) => element.currentSrc || element.getAttribute('src') || ''
