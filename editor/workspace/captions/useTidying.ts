/*
 * Has the sound listened to, keeps the words with their times for the dialog, and removes the
 * ranges that are handed back. `analyseAudioForTidy` and `applyTidyCuts` share `sound`, the state
 * of the timeline when listening began. It is compared twice, when the answer arrives and again
 * before cutting, because edits can happen in either gap.
 */
import { ref, shallowRef } from 'vue'
import type { TidyAnalysis } from '../../media-tools/tidy/tidyCuts'
import { countText } from '../../model/countText'
import { rememberSound, type RememberedSound } from '../../model/sound/heardSound'
import { lengthLabel } from '../../model/time'
import { withReason } from '../../services/cloudRefusal'
import { withCommand } from '../../services/keyNames'
import type { EditorContext } from '../editorContext'

export type EditorTidying = ReturnType<typeof useTidying>

const FAILED = 'Couldn’t analyze the audio — try again.'
const NO_SPEECH = 'No speech was heard, so there is nothing to tidy up.'
const MOVED =
  'The timeline has changed since it was listened to, so the cuts would fall in the wrong places. Try again to listen anew.'

/** Cutting pauses and filler words out of what is said. */
export function useTidying(editor: EditorContext, learnAbilities: () => Promise<void>) {
  const { comp, props, showToast } = editor
  const isOpen = ref(false)
  const isWanted = ref(false)
  const busy = ref(false)
  const error = ref('')
  const analysis = shallowRef<TidyAnalysis | null>(null)
  /** As it was listened to for the analysis. */
  let sound: RememberedSound | undefined

  async function analyseAudioForTidy(): Promise<void> {
    if (!props.generateCaptions || busy.value) return
    error.value = ''
    const payload = comp.tidyAnalysisPayload()
    if (!payload) {
      error.value = 'Add a clip with sound first — there’s nothing to listen to yet.'
      return
    }
    busy.value = true
    sound = rememberSound(comp)
    // Copied before the wait, so the default end below is the length that was listened to.
    const { durationMs } = comp
    const answer = await props.generateCaptions({ ...payload, purpose: 'tidy' }).catch((failure: unknown) => {
      error.value = withReason(FAILED, failure)
      return null
    })
    busy.value = false
    // Blank words don't count as speech. A failed call has already set `error`, and `||=` keeps
    // that text instead of replacing it with the general one.
    if (!answer?.words.some(({ text }) => text.trim())) {
      // With nothing said, the whole film would count as one pause.
      error.value ||= answer ? answer.reason || NO_SPEECH : FAILED
      return
    }
    // If the answer names no range, the whole length counts as listened to.
    const { words, analyzedStartMs = 0, analyzedEndMs = durationMs, unheard } = answer
    if (sound.isUnchanged([{ startMs: analyzedStartMs, endMs: analyzedEndMs }])) {
      analysis.value = { words, analyzedStartMs, analyzedEndMs, unheard }
    } else error.value = MOVED
  }

  return {
    isOpen,
    isWanted,
    busy,
    error,
    analysis,
    analyseAudioForTidy,
    openTidyDialog(): void {
      isWanted.value = isOpen.value = true
      // Cleared first, so the dialog doesn't offer cuts from an earlier analysis while the new one
      // runs.
      analysis.value = null
      void learnAbilities()
      void analyseAudioForTidy()
    },
    applyTidyCuts(ranges: { startMs: number; endMs: number }[]): void {
      // Compared with `false` on purpose: with no sound remembered the result is undefined, and
      // the cuts go ahead.
      if (sound?.isUnchanged(ranges) === false) {
        error.value = MOVED
        return
      }
      const removed = comp.removeRanges(ranges)
      isOpen.value = false
      // The dialog is closed by now, so this is told as a toast rather than in `error`.
      if (!removed) return showToast('Nothing to remove on the main track', 'warning')
      const { cuts, removedMs } = removed
      showToast(
        `🧹 ${countText(cuts, 'cut')} — ${lengthLabel(removedMs)} shorter. Undo anytime (${withCommand('Z')})`,
      )
    },
  }
}
