import { watch } from 'vue'
import { onSessionRenewed } from '../../services/project/onSessionRenewed'
import type { VoiceBlockEdits } from './useVoiceBlock'
import type { VoiceCatalogSource } from './voiceCatalog'

/** What new characters speak with until somebody chooses. */
const UNCHOSEN = new Set(['xai:eve', 'xai:ara'])

/**
 * Where the cloud doesn't have the voices that new characters begin with, each gets one of its own. A voice that a
 * person chose elsewhere is left alone.
 */
export function useOfferedVoices(
  { voice, update }: VoiceBlockEdits,
  { catalog, loadVoices }: VoiceCatalogSource,
) {
  void loadVoices()
  onSessionRenewed(loadVoices)
  watch(
    () => [catalog.voices, voice.value.cast] as const,
    ([voices, cast]) => {
      const isOffered = (id: string) => voices.some(offered => offered.id === id)
      const isLost = (id: string) => UNCHOSEN.has(id) && !isOffered(id)
      if (voices.length === 0 || !cast.some(({ voiceId }) => isLost(voiceId))) return
      const taken = new Set(cast.map(({ voiceId }) => voiceId))
      const settled = cast.map(member => {
        if (!isLost(member.voiceId)) return member
        const free = voices.find(({ id }) => !taken.has(id)) ?? voices[0]
        if (!free) return member
        taken.add(free.id)
        return { ...member, voiceId: free.id, voiceName: free.name, provider: free.provider ?? '' }
      })
      update({ cast: settled })
    },
    { immediate: true },
  )
}
