import { shallowReactive } from 'vue'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { VoiceCatalog } from '../../services/videoEditorRecords'

const EMPTY: Required<VoiceCatalog> = { voices: [], modes: [], speedRange: { min: 0.5, max: 2 } }

/** The voices that the cloud offers a workspace, asked once for all who need them. */
export function createVoiceCatalog(orgId: () => string) {
  const catalog = shallowReactive({ ...EMPTY, isLoading: false })
  let asked: Promise<void> | null = null

  /** After a failure the next call asks again. */
  function loadVoices(): Promise<void> {
    if (!orgId() || catalog.voices.length > 0) return Promise.resolve()
    asked ??= ask().finally(() => (asked = null))
    return asked
  }

  async function ask(): Promise<void> {
    catalog.isLoading = true
    const { data } = await VideoEditorApi.listVoices(orgId())
    Object.assign(catalog, {
      voices: data?.voices ?? [],
      modes: data?.modes ?? [],
      speedRange: data?.speedRange ?? EMPTY.speedRange,
      isLoading: false,
    })
  }

  return { catalog, loadVoices }
}

export type VoiceCatalogSource = ReturnType<typeof createVoiceCatalog>
