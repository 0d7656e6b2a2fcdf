import type { SoundOutput } from '../soundOutput'

const MOST_SPARES = 12

/**
 * Media elements that no layer needs at present. Browsers never quite let go of one whose sound they process, so such
 * elements are used again, by whichever preview of the page needs one next.
 */
export function createSpareElements(sound: SoundOutput) {
  let spares: HTMLMediaElement[] = []

  return {
    take<Kind extends 'video' | 'audio'>(kind: Kind, srcUrl: string): HTMLElementTagNameMap[Kind] {
      spares = spares.filter(sound.isRouted) // a rebuilt output knows none of the older ones
      const spare = spares.find(element => element.localName === kind && sound.suits(element, srcUrl))
      if (!spare) return document.createElement(kind)
      spares = spares.filter(element => element !== spare)
      return spare as HTMLElementTagNameMap[Kind]
    },

    /** Lets go of the element's medium. */
    keep(element: HTMLMediaElement): void {
      element.pause()
      element.removeAttribute('src')
      element.load()
      if (sound.isRouted(element) && spares.length < MOST_SPARES) spares.push(element)
      else sound.unrouteElement(element)
    },
  }
}
export type SpareElements = ReturnType<typeof createSpareElements>
