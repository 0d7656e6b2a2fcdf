/*
 * Asks the editor shell for the screens and windows that can be recorded and holds the answer as
 * reactive state. A failed request or an empty answer goes to the fail callback as a sentence;
 * after a failed request the earlier list stays in place.
 */
import { ref, shallowRef } from 'vue'
import type { CaptureSource } from '../../../bridge/capture'
import { currentEditorShell } from '../../services/editorShell'
import { reasonOf } from './captureFailure'

/** The screens and windows that our own picker offers. */
export function useSourceList(fail: (sentence: string) => void) {
  const sources = shallowRef<readonly CaptureSource[]>([])
  const listing = ref(false)

  async function listRecordableSources(): Promise<void> {
    // Without a shell, or with one that cannot list, this ends quietly: no sentence, and listing
    // never turns true.
    const list = currentEditorShell()?.listCaptureSources
    if (!list) return
    listing.value = true
    try {
      sources.value = await list({ types: ['screen', 'window'] })
      if (sources.value.length === 0) {
        fail(
          'Nothing is capturable. On macOS, allow screen recording for this app in System Settings → Privacy & Security → Screen & System Audio Recording.',
        )
      }
    } catch (error) {
      fail(`Could not list what to record: ${reasonOf(error)}`)
    } finally {
      listing.value = false
    }
  }

  return { sources, listing, listRecordableSources }
}
