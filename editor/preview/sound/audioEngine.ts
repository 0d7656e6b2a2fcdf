import { clamp } from '../../model/numbers'
import type { AudioEq } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'
import { isLocalMedia, plainSound, type SoundOutput } from '../soundOutput'
import { createOutputWatch } from './outputWatch'
import { isRoutableAddress, isRoutableSource, sourceOf } from './routableSource'
import { createSoundChain, eqGainFactor, setChainEq, type SoundChain } from './soundChain'

const VOLUME_RAMP_S = 0.012
const DUCK_RAMP_S = 0.006
const RESTORE_RAMP_S = 0.01
const CUT_OFF_S = 0.001
const SEEK_SETTLE_MS = 400
const PLAY_SETTLE_MS = 1500
const MAX_CLIP_GAIN = 4
const WATCHDOG_MS = 1000
const LEVEL_TOLERANCE = 0.001

interface ElementRoute extends SoundChain {
  source: MediaElementAudioSourceNode
  /** The level last asked for. */
  target: number
  /** The level last set; 0 while the sound is taken away for a moment. */
  commanded: number
  /** The seek, pause or play in flight. Meanwhile other such commands are dropped. */
  sequence: symbol | null
}

interface AudioEngine extends SoundOutput {
  /** Null while, or because, the element has to play by itself. */
  routeMediaElement(element: HTMLMediaElement): ElementRoute | null
  resumeAudioContext(): void
  onAudioEngineRebuilt(listener: (generation: number) => void): () => void
}

/**
 * Plays media elements through the page's audio graph: with their equaliser, and without clicks, since each
 * change of level is a short ramp and each seek, pause and start happens in silence.
 */
export function createAudioEngine(createContext = () => new AudioContext()): AudioEngine {
  let output: { context: AudioContext; master: GainNode } | null = null
  /** Of all that plays: 0 or 1. */
  let masterLevel = 1
  let routes = new Map<HTMLMediaElement, ElementRoute>()
  /** Elements that can't be routed, or no more: a browser gives each one a source node only once. */
  const unroutable = new WeakSet<HTMLMediaElement>()
  /** The levels last asked for; an element by itself reaches no more than 1. */
  const levels = new WeakMap<HTMLMediaElement, number>()
  const listeners = new Set<(generation: number) => void>()
  let generation = 0
  let watchdog: number | undefined

  function ensureOutput() {
    if (output) return output
    try {
      const context = createContext()
      // As stereo from here on: among surround sound a single channel would be played 3 dB quieter.
      const master = new GainNode(context, {
        gain: masterLevel,
        channelCount: 2,
        channelCountMode: 'explicit',
      })
      master.connect(context.destination)
      output = { context, master }
    } catch {
      // no sound system: elements play by themselves
    }
    return output
  }

  function resumeAudioContext() {
    const context = ensureOutput()?.context
    if (context && context.state !== 'running') context.resume().catch(() => {})
  }

  function ramp(param: AudioParam, value: number, seconds: number) {
    if (!output) return
    const now = output.context.currentTime
    param.cancelScheduledValues(now)
    param.setValueAtTime(param.value, now)
    param.linearRampToValueAtTime(value, now + seconds)
  }

  function setLevel(route: ElementRoute, level: number, seconds: number) {
    route.commanded = level
    ramp(route.clipGain.gain, level, seconds)
  }

  function routeMediaElement(element: HTMLMediaElement): ElementRoute | null {
    const existing = routes.get(element)
    if (existing) return existing
    if (unroutable.has(element) || !sourceOf(element)) return null
    // Opening the sound system can hold up the page for a third of a second: the picture comes first.
    if (!output && element.readyState < element.HAVE_CURRENT_DATA) return null
    const ready = ensureOutput()
    if (!ready) return null
    if (ready.context.state !== 'running') {
      resumeAudioContext()
      return null
    }
    if (!isRoutableSource(element)) {
      unroutable.add(element)
      return null
    }
    try {
      const source = ready.context.createMediaElementSource(element)
      const chain = createSoundChain(ready.context, source, ready.master)
      const level = levels.get(element) ?? element.volume
      chain.clipGain.gain.value = level
      element.volume = 1
      const route = { ...chain, source, target: level, commanded: level, sequence: null }
      routes.set(element, route)
      startWatchdog()
      return route
    } catch {
      unroutable.add(element)
      return null
    }
  }

  /** Takes the sound away. The answer ends the sequence, once, unless a new source has ended it already. */
  function beginSequence(route: ElementRoute, seconds: number) {
    const sequence = Symbol()
    route.sequence = sequence
    setLevel(route, 0, seconds)
    return {
      isCurrent: () => route.sequence === sequence,
      end({ restore }: { restore: boolean }) {
        if (route.sequence !== sequence) return
        if (restore) setLevel(route, route.target, RESTORE_RAMP_S)
        route.sequence = null
      },
    }
  }

  /** Runs a command once the sound has faded away. */
  function whenSilent(route: ElementRoute, command: (end: (how: { restore: boolean }) => void) => void) {
    const { isCurrent, end } = beginSequence(route, DUCK_RAMP_S)
    setTimeout(() => isCurrent() && command(end), DUCK_RAMP_S * 1000 + 2)
  }

  function startWatchdog() {
    if (watchdog !== undefined) return
    const check = createOutputWatch()
    watchdog = window.setInterval(() => {
      if (!output) return stopWatchdog()
      const { state, currentTime } = output.context
      const playing = [...routes.keys()].some(element => !element.paused && !element.ended)
      const fault = check({ state, clockS: currentTime, playing })
      if (fault) rebuild(fault)
      else resumeAudioContext()
    }, WATCHDOG_MS)
  }

  function stopWatchdog() {
    window.clearInterval(watchdog)
    watchdog = undefined
  }

  function rebuild(reason: string) {
    const dead = output?.context
    output = null
    for (const element of routes.keys()) unroutable.add(element)
    routes = new Map()
    stopWatchdog()
    generation++
    if (dead && dead.state !== 'closed') dead.close().catch(() => {})
    console.warn(`[tovu-mallo] audio engine rebuilt: ${reason}`)
    for (const listener of [...listeners]) {
      try {
        listener(generation)
      } catch (error) {
        console.error('[tovu-mallo] a preview did not take up the new audio engine', error)
      }
    }
  }

  return {
    routeMediaElement,
    resumeAudioContext,
    eqGainFactor,

    setElementVolume(element, wanted) {
      const level = Number.isFinite(wanted) ? clamp(wanted, 0, MAX_CLIP_GAIN) : 0
      levels.set(element, level)
      const route = routeMediaElement(element)
      if (!route) return plainSound.setElementVolume(element, level)
      route.target = level
      if (route.sequence || Math.abs(route.commanded - level) < LEVEL_TOLERANCE) return
      setLevel(route, level, VOLUME_RAMP_S)
    },

    seekElement(element, wanted) {
      const seconds = Number.isFinite(wanted) ? Math.max(0, wanted) : 0
      const route = routeMediaElement(element)
      if (route?.sequence) return
      if (!route || element.paused) {
        element.currentTime = seconds
        return
      }
      whenSilent(route, end => {
        const restore = () => end({ restore: true })
        element.addEventListener('seeked', restore, { once: true })
        setTimeout(restore, SEEK_SETTLE_MS)
        element.currentTime = seconds
      })
    },

    pauseElement(element) {
      const route = routeMediaElement(element)
      if (!route) return element.pause()
      if (route.sequence || element.paused) return
      whenSilent(route, end => {
        element.pause()
        end({ restore: false }) // the next start or change of level brings the sound back
      })
    },

    playElement(element) {
      resumeAudioContext()
      const route = routeMediaElement(element)
      if (!route) return plainSound.playElement(element)
      if (route.sequence) return
      const { end } = beginSequence(route, CUT_OFF_S)
      const patience = setTimeout(end, PLAY_SETTLE_MS, { restore: true })
      element
        .play()
        .then(
          () => end({ restore: true }),
          () => end({ restore: false }),
        )
        .finally(() => clearTimeout(patience))
    },

    applyElementEq(element, eq: AudioEq | null) {
      const route = routes.get(element)
      if (route) setChainEq(route, eq)
    },

    setElementSource(element, url) {
      const route = routes.get(element)
      if (route) {
        route.sequence = null
        setLevel(route, 0, CUT_OFF_S)
      }
      plainSound.setElementSource(element, url)
    },

    isRouted: element => routes.has(element),
    suits: (element, url) => !routes.has(element) || isRoutableAddress(playableUrl(url), isLocalMedia(url)),

    unrouteElement(element) {
      const route = routes.get(element)
      if (!route) return
      route.clipGain.disconnect()
      route.source.disconnect()
      routes.delete(element)
      unroutable.add(element)
      if (routes.size === 0) stopWatchdog()
    },

    setPreviewMuted(muted) {
      const level = muted ? 0 : 1
      if (masterLevel === level) return
      masterLevel = level
      if (output) ramp(output.master.gain, level, VOLUME_RAMP_S)
    },

    onAudioEngineRebuilt(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

/** The one sound output of the page, shared by its previews. */
export const audioEngine = createAudioEngine()
