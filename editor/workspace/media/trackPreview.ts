/*
 * Plays library tracks through a single audio element that is created on first use and then
 * reused. `toggle` silences what runs, remembers the current `generation`, looks up the address
 * and sets the handlers anew for its track. `stop` raises `generation`, which turns late answers
 * and events of earlier requests into no-ops. A track id sits in the loading ref until sound
 * starts and then moves to the playing ref.
 */
import { ref, type Ref } from 'vue'
import { playableUrl } from '../../services/mediaAddress'

interface TrackPreviewOptions {
  resolve: (trackId: string) => Promise<string | null>
  /** Tells the person why nothing is heard. */
  notify: (message: string) => void
  startTimeoutMs?: number
  createAudio?: () => HTMLAudioElement
}

interface TrackPreviewPlayer {
  playingTrackId: Ref<string | null>
  loadingTrackId: Ref<string | null>
  toggle(trackId: string): Promise<void>
  stop(): void
}

const VOLUME = 0.7

/** Lets the person hear one track of the library at a time. */
export function createTrackPreviewPlayer({
  resolve,
  notify,
  startTimeoutMs = 20_000,
  createAudio = () => new Audio(),
}: TrackPreviewOptions): TrackPreviewPlayer {
  const playingTrackId = ref<string | null>(null)
  const loadingTrackId = ref<string | null>(null)
  let audio: HTMLAudioElement | undefined
  let startTimer: ReturnType<typeof setTimeout> | undefined
  /** Whatever arrives for an earlier request is late and means nothing. */
  let generation = 0

  function stop(): void {
    generation++
    clearTimeout(startTimer)
    audio?.pause()
    playingTrackId.value = loadingTrackId.value = null
  }

  async function toggle(trackId: string): Promise<void> {
    // Asking again for a track that is still loading neither restarts nor cancels it.
    if (loadingTrackId.value === trackId) return
    // Has to be read before `stop`, which clears it; otherwise a second click would start the
    // track again instead of ending it.
    const wasPlaying = playingTrackId.value === trackId
    stop()
    if (wasPlaying) return
    const mine = generation
    const ifCurrent = (act: () => void) => () => void (mine === generation && act())
    loadingTrackId.value = trackId
    const url = await resolve(trackId).catch(() => null)
    if (mine !== generation) return
    // Both `onerror` and a rejected `play` may report the same failure. The first call raises the
    // generation through `stop`, so the second one stays silent.
    const fail = ifCurrent(() => {
      stop()
      notify('Preview unavailable')
    })
    if (!url) return fail()

    audio ??= createAudio()
    audio.onplaying = ifCurrent(() => {
      clearTimeout(startTimer)
      loadingTrackId.value = null
      playingTrackId.value = trackId
    })
    audio.onended = ifCurrent(() => (playingTrackId.value = null))
    audio.onerror = fail
    audio.src = playableUrl(url)
    audio.volume = VOLUME
    startTimer = setTimeout(
      ifCurrent(() => {
        loadingTrackId.value = null
        notify('That preview did not start')
      }),
      startTimeoutMs,
    )
    await audio.play().catch(fail)
  }

  return { playingTrackId, loadingTrackId, toggle, stop }
}
