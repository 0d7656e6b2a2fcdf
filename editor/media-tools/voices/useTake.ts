import { computed, onScopeDispose, ref } from 'vue'
import { FilesApi } from '../../services/filesApi'

/** Records the microphone, and keeps what was recorded among the workspace's files. */
export function useTake(
  orgId: () => string,
  onKept: (fileId: string) => void,
  onError: (text: string) => void,
) {
  const isRecording = ref(false)
  const isSaving = ref(false)
  const seconds = ref(0)
  /** Plays the last take; empty before the first. */
  const takeUrl = ref('')
  let recorder: MediaRecorder | null = null
  let counter: ReturnType<typeof setInterval> | undefined
  let isGone = false

  async function toggleRecording(): Promise<void> {
    if (recorder) return recorder.stop()
    onError('')
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
      if (isGone) return stopTracks(stream)
      record(stream)
    } catch {
      onError("Couldn't reach your microphone — check it's enabled for this site.")
    }
  }

  function record(stream: MediaStream): void {
    const chunks: Blob[] = []
    const running = new MediaRecorder(stream)
    running.ondataavailable = ({ data }) => chunks.push(data)
    running.onstop = () => {
      stopTracks(stream)
      clearInterval(counter)
      recorder = null
      isRecording.value = false
      const blob = new Blob(chunks, { type: running.mimeType || 'audio/webm' })
      if (!isGone) show(blob)
      void saveRecording(blob)
    }
    running.start()
    recorder = running
    isRecording.value = true
    seconds.value = 0
    counter = setInterval(() => seconds.value++, 1000)
  }

  function show(blob: Blob): void {
    if (takeUrl.value) URL.revokeObjectURL(takeUrl.value)
    takeUrl.value = URL.createObjectURL(blob)
  }

  async function saveRecording(blob: Blob): Promise<void> {
    const file = new File([blob], `voiceover-take-${Date.now()}.webm`, { type: blob.type })
    isSaving.value = true
    try {
      const { data } = await FilesApi.upload(orgId(), file, { scope: 'org', category: 'voice' })
      if (!data?.file?.id) throw new Error('The take was not kept.')
      onKept(data.file.id)
    } catch {
      onError("Couldn't save that recording — try again.")
    } finally {
      isSaving.value = false
    }
  }

  onScopeDispose(() => {
    isGone = true
    recorder?.stop() // what was said so far is kept
    if (takeUrl.value) URL.revokeObjectURL(takeUrl.value)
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
