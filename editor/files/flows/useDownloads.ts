import { computed, ref } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import { isApiUrl } from '../../services/requestHeaders'
import { useSecureMedia } from '../../services/secureMedia'

interface SavedFile {
  fileName: string
  fileUrl: string
}

const waiting = ref<SavedFile[]>([])
const current = ref<{ fileName: string; percent: number } | null>(null)
const failure = ref('')

/** Saves files of the workspace on this device, one after the other, so that only one dialog asks where at a time. */
export function useDownloads() {
  return {
    /** What is being saved, as people read it; empty when nothing is. */
    progress: computed(() => {
      if (!current.value) return ''
      const { fileName, percent } = current.value
      const others = waiting.value.length > 0 ? `, ${waiting.value.length} more to come` : ''
      return `Saving ${fileName}${percent > 0 ? ` · ${percent}%` : ''}${others}`
    }),
    failure,
    async save(files: readonly SavedFile[]): Promise<void> {
      failure.value = ''
      waiting.value.push(...files)
      if (!current.value) await saveWaiting()
    },
  }
}

/** Their person has left. One that is on its way still gets to its place. */
export function forgetDownloads(): void {
  waiting.value = []
  failure.value = ''
}

async function saveWaiting(): Promise<void> {
  for (let next = waiting.value.shift(); next; next = waiting.value.shift()) {
    current.value = { fileName: next.fileName, percent: 0 }
    const outcome = await saveOne(next).catch(() => 'failed' as const)
    // Whoever cancels one dialog doesn't want to see the others either.
    if (outcome === 'cancelled') waiting.value = []
    if (outcome === 'failed') failure.value = `“${next.fileName}” couldn’t be saved. Try it again.`
  }
  current.value = null
}

async function saveOne(file: SavedFile): Promise<'saved' | 'cancelled' | 'failed'> {
  const { getSecureUrl, getAuthHeaders, downloadSecure } = useSecureMedia()
  const downloadToDevice = currentEditorShell()?.downloadToDevice
  if (!downloadToDevice) return (await downloadSecure(file)) ? 'saved' : 'failed'
  const url = getSecureUrl(file.fileUrl)
  const request = { url, headers: isApiUrl(url) ? getAuthHeaders() : {}, suggestedName: file.fileName }
  const { outcome } = await downloadToDevice(request, ({ received = 0, total }) => {
    if (current.value && total) current.value.percent = Math.round((100 * received) / total)
  })
  return outcome
}
