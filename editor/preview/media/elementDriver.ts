import type { AudioEq, EditorClip } from '../../model/types'
import type { SoundOutput } from '../soundOutput'
import { createDriftWatch } from './driftWatch'
import type { SpareElements } from './spareElements'

/** What a media element should be doing at this moment. */
export interface MediaOrder {
  element: HTMLMediaElement
  /** Names the element's place over time. */
  key: string
  clip: EditorClip
  srcUrl: string
  /** Wanted position in the source; outside of it there is nothing to play. */
  seconds: number
  rate: number
  level: number
  eq: AudioEq | null
  /** False holds the element still at its position, which is then set on each frame. */
  plays: boolean
  /** Neither seen nor heard yet. */
  unseen: boolean
}

/** A paused element further off than this shows another frame, even of 120 in a second. */
const PAUSED_TOLERANCE_S = 0.004

/** An element about to play starts from where it waits, if that is near: a seek would take longer. */
const START_TOLERANCE_S = 0.05

const RATE_TOLERANCE = 0.01

/** What an element takes to get going. One that must show its source's first frame is started earlier. */
const START_LATENCY_S = 0.08

/** Times of cuts are rounded to milliseconds; the frame meant is the one that begins within the next. */
const ROUNDING_S = 0.001

/**
 * A browser may miss a seek that comes while a source shows its first frame: it then knows the right frame and
 * goes on painting the old one. Once things have settled, another seek within that frame mends it.
 */
const SETTLE_MS = 150
function paintAgain(element: HTMLMediaElement) {
  if (element.paused && !element.seeking) element.currentTime += 0.0002 // the very same time would do nothing
}

/** Keeps media elements at their orders, touching only what is not right already. */
export function createElementDriver(sound: SoundOutput, spares: SpareElements) {
  const drift = createDriftWatch()
  const sources = new WeakMap<HTMLMediaElement, string>()

  function place(element: HTMLMediaElement, seconds: number, toleranceS: number) {
    const last = Number.isFinite(element.duration) ? Math.max(0, element.duration - 0.001) : Infinity
    const target = Math.min(Math.max(0, seconds + ROUNDING_S), last)
    if (Math.abs(element.currentTime - target) > toleranceS) element.currentTime = target
  }

  function release(element: HTMLMediaElement) {
    sources.delete(element)
    spares.keep(element)
  }

  return {
    drive(order: MediaOrder, { rolling, jumped }: { rolling: boolean; jumped: boolean }) {
      const { element, key, clip, srcUrl, seconds, rate, level, eq } = order
      if (sources.get(element) !== srcUrl) {
        sources.set(element, srcUrl)
        sound.setElementSource(element, srcUrl)
        element.onloadeddata = () => setTimeout(paintAgain, SETTLE_MS, element)
      }
      // An element past its end would start again from the beginning.
      const hasMaterial = seconds >= -START_LATENCY_S && !(seconds >= element.duration)
      const plays = order.plays && hasMaterial
      if (!plays && !element.paused) element.pause()

      const nowMs = performance.now()
      let wantedRate = rate
      const starts = rolling && plays && element.paused
      if (element.paused) {
        place(element, seconds, starts ? START_TOLERANCE_S : PAUSED_TOLERANCE_S)
        drift.begin(key, clip.id, nowMs)
      } else {
        const frame = { jumped, nowMs, unseen: order.unseen }
        const { seek, tempo } = drift.correct(key, clip.id, seconds - element.currentTime, frame)
        if (seek) sound.seekElement(element, seconds)
        wantedRate *= tempo
      }
      if (Math.abs(element.playbackRate - wantedRate) > RATE_TOLERANCE) element.playbackRate = wantedRate
      sound.setElementVolume(element, level)
      sound.applyElementEq(element, eq)
      if (starts) sound.playElement(element)
      if (!rolling && !element.paused) sound.pauseElement(element)
    },

    sourceOf: (element: HTMLMediaElement) => sources.get(element),

    pause(element: HTMLMediaElement | undefined) {
      if (element && !element.paused) sound.pauseElement(element)
    },

    /** The element, if it can play the source; else another one takes its place. */
    elementFor<Kind extends 'video' | 'audio'>(
      kind: Kind,
      srcUrl: string,
      known: HTMLElementTagNameMap[Kind] | undefined,
    ): HTMLElementTagNameMap[Kind] {
      if (known && (sources.get(known) === srcUrl || sound.suits(known, srcUrl))) return known
      if (known) release(known)
      return spares.take(kind, srcUrl)
    },

    discard(element: HTMLMediaElement, key: string) {
      drift.forget(key)
      release(element)
    },
  }
}
export type ElementDriver = ReturnType<typeof createElementDriver>
