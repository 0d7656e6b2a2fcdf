import {
  computed,
  getCurrentScope,
  onScopeDispose,
  ref,
  shallowRef,
  watch,
  type ComputedRef,
  type Ref,
} from 'vue'
import { createStallWatch, isMediaReady } from './mediaReadiness'
import { onNextFrame } from './nextFrame'
import { clamp } from './numbers'

/** The media that the preview is playing. With `place`, it first brings every layer to the clock's time. */
type MediaReadiness = (timeMs: number, options: { place: boolean }) => HTMLMediaElement[]

interface ScrubFrame {
  /** What the user is dragging: a clip's start, its end, or the blade. */
  edge: 'in' | 'out' | 'cut'
  timeMs: number
}

export interface PlaybackClock {
  /** A real number; readers round. */
  readonly playheadMs: Readonly<Ref<number>>
  /** The playhead, or the time being scrubbed. */
  readonly displayMs: ComputedRef<number>
  /** Play was pressed and not yet paused. */
  readonly playing: Readonly<Ref<boolean>>
  /** Time stands still until media is ready. */
  readonly buffering: Readonly<Ref<boolean>>
  /** Time runs. */
  readonly rolling: ComputedRef<boolean>
  readonly scrub: Readonly<Ref<ScrubFrame | null>>
  play(): void
  pause(): void
  toggle(): void
  seek(ms: number): void
  nudge(deltaMs: number): void
  scrubTo(ms: number, edge: ScrubFrame['edge']): void
  endScrub(): void
  setReadiness(readiness: MediaReadiness | null): void
}

/** Longest wait for media at a start, and how often it is looked at meanwhile. */
const MEDIA_WAIT_MS = 2500
const MEDIA_POLL_MS = 40

/**
 * The playhead of one editor. It moves with the frames of the window that shows the preview, and pauses by itself when
 * the scope that made it ends.
 */
export function createPlaybackClock(
  durationMs: Readonly<Ref<number>>,
  view: () => Window = () => window,
): PlaybackClock {
  const playheadMs = ref(0)
  const playing = ref(false)
  const buffering = ref(false)
  const scrub = shallowRef<ScrubFrame | null>(null)

  const stalls = createStallWatch()
  let readiness: MediaReadiness | null = null
  let cancelFrame = () => {}
  let lastFrameMs: number | null = null
  let startWait: number | null = null

  const withinDuration = (ms: number) => clamp(ms, 0, Math.max(0, durationMs.value))

  function playingMedia(place: boolean): HTMLMediaElement[] {
    try {
      return readiness?.(playheadMs.value, { place }) ?? []
    } catch {
      return [] // a preview in trouble must not hold the clock
    }
  }

  function play() {
    if (playing.value) return
    if (playheadMs.value >= durationMs.value) playheadMs.value = 0
    playing.value = true
    lastFrameMs = null

    const awaited = playingMedia(true).filter(media => !isMediaReady(media))
    if (awaited.length === 0) return roll()
    buffering.value = true
    const startedMs = performance.now()
    startWait = window.setInterval(() => {
      const waitedMs = performance.now() - startedMs
      if (waitedMs >= MEDIA_WAIT_MS || awaited.every(isMediaReady)) roll()
    }, MEDIA_POLL_MS)
  }

  function endStartWait() {
    if (startWait !== null) window.clearInterval(startWait)
    startWait = null
    buffering.value = false
  }

  function roll() {
    endStartWait()
    cancelFrame = onNextFrame(view(), tick)
  }

  function tick(nowMs: number) {
    if (!playing.value) return
    cancelFrame = onNextFrame(view(), tick)
    buffering.value = stalls.check(playingMedia(false), nowMs)
    if (buffering.value) {
      lastFrameMs = null // so that time does not jump over the stall
      return
    }
    if (lastFrameMs !== null) {
      playheadMs.value = withinDuration(playheadMs.value + nowMs - lastFrameMs)
      if (playheadMs.value >= durationMs.value) return pause()
    }
    lastFrameMs = nowMs
  }

  function pause() {
    playing.value = false
    endStartWait()
    stalls.forget()
    cancelFrame()
  }

  function seek(ms: number) {
    playheadMs.value = withinDuration(ms)
  }

  // The end may come nearer than the playhead.
  watch(durationMs, () => seek(playheadMs.value))
  if (getCurrentScope()) onScopeDispose(pause)

  return {
    playheadMs,
    displayMs: computed(() => scrub.value?.timeMs ?? playheadMs.value),
    playing,
    buffering,
    rolling: computed(() => playing.value && !buffering.value),
    scrub,
    play,
    pause,
    toggle: () => (playing.value ? pause() : play()),
    seek,
    nudge: deltaMs => seek(playheadMs.value + deltaMs),
    scrubTo(ms, edge) {
      if (playing.value) pause()
      scrub.value = { edge, timeMs: withinDuration(ms) }
    },
    endScrub() {
      scrub.value = null
    },
    setReadiness(next) {
      readiness = next
      if (next) return
      stalls.forget()
      if (startWait === null) buffering.value = false
    },
  }
}
