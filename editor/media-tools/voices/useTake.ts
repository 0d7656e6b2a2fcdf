/*
 * Turns one button into start and stop for the microphone. The first press opens a stream and
 * hands it to a recorder, the next one stops that recorder, and the rest of `record` then runs by
 * itself: it frees the microphone, offers the take for listening and passes it to `keepVoiceTake`.
 * The refs are for display, while `running`, `isStarting` and `isGone` steer the steps between
 * them.
 */
import { computed, onScopeDispose, ref } from 'vue'
import { playableUrl } from '../../services/mediaAddress'
import { messageOf } from '../../services/messageOf'
import { recordTake, type RunningTake } from '../recording/takeRecorder'
import { keepVoiceTake, type SpokenFor } from './voiceTakes'

/** The name that takes have in the cloud ends so. */
const VOICE = { kind: 'audio', fileStem: 'voiceover', type: 'audio/webm' } as const

/** Records the microphone for a voice block. What was said is kept, whatever closes meanwhile. */
export function useTake(block: () => SpokenFor, onError: (text: string) => void) {
  const isRecording = ref(false)
  /** The last take is still being written. */
  const isSaving = ref(false)
  const seconds = ref(0)
  /** Plays the last take; empty before the first. */
  const takeUrl = ref('')
  let running: RunningTake | null = null
  let isStarting = false
  let isGone = false

  // `record` sets `running` before its first await, so it is in place by the time `isStarting` is
  // cleared and a quick second press can't open a second stream.
  async function toggleRecording(): Promise<void> {
    if (running) return running.stop()
    if (isStarting) return
    isStarting = true
    onError('')
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
      // The scope can end while the browser still asks for permission; the stream that arrives
      // then has no user left.
      if (isGone) return stopTracks(stream)
      const { clipId: voiceClipId, orgId } = block()
      try {
        void record(stream, recordTake(stream, { ...VOICE, voiceClipId, orgId }))
      } catch (failure) {
        // Without this the microphone would stay on after a recorder that couldn't start.
        stopTracks(stream)
        throw failure
      }
    } catch {
      onError("Couldn't reach your microphone — check it's enabled for this site.")
    } finally {
      isStarting = false
    }
  }

  async function record(stream: MediaStream, take: RunningTake): Promise<void> {
    // Read at the start, so the take goes to the block it was begun for, whichever is current at
    // the end.
    const own = block()
    running = take
    isRecording.value = true
    seconds.value = 0
    const counter = setInterval(() => seconds.value++, 1000)
    for (const track of stream.getTracks()) {
      // Browsers fire this when the device is lost, not when `stop()` is called on the track, so
      // an ordinary stop shows no message.
      track.onended = () => onError('The microphone was disconnected. What you said until then is kept.')
    }
    await take.ended
    clearInterval(counter)
    stopTracks(stream)
    running = null
    isRecording.value = false
    isSaving.value = true
    try {
      const recorded = await take.finished
      if (!isGone) show(recorded.objectUrl)
      if (recorded.flaw) onError(recorded.flaw)
      await keepVoiceTake(own, recorded)
    } catch (failure) {
      onError(messageOf(failure))
    } finally {
      isSaving.value = false
    }
  }

  function show(url: string): void {
    URL.revokeObjectURL(takeUrl.value)
    takeUrl.value = playableUrl(url)
  }

  onScopeDispose(() => {
    isGone = true
    running?.stop() // what was said so far is kept
    URL.revokeObjectURL(takeUrl.value)
  })

  return {
    isRecording,
    isSaving,
    seconds,
    takeUrl,
    hasTake: computed(() => takeUrl.value !== '' && !isRecording.value),
    toggleRecording,
  }
}

export type Take = ReturnType<typeof useTake>

const stopTracks = (stream: MediaStream) => stream.getTracks().forEach(track => track.stop())
