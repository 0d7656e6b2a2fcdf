/*
 * Runs the caption dialogs: it sends the project's sound to be listened to, has the lines
 * translated, and writes the sets of lines to the composition. `generateCaptionTracks` is the main
 * path, passing from the request through `captionSets` to `setCaptionLanguages` and `tell`.
 * Because the timeline can be edited during the waits, the sound is remembered before the request
 * and compared just before writing. The refs are shared with the dialogs, and `busy` lets one run
 * through at a time.
 */
import { computed, ref, shallowRef } from 'vue'
import { captionFontReady } from '../../media-tools/captions/captionFont'
import { captionLanguageLabel } from '../../media-tools/captions/captionLanguages'
import type { CaptionRequest } from '../../media-tools/captions/EditorCaptionDialog.vue'
import { shortfallOf, translated } from '../../media-tools/captions/exportedCaptions'
import { countText } from '../../model/countText'
import { clipEndMs } from '../../model/media'
import { isHeard, rememberSound } from '../../model/sound/heardSound'
import type { CaptionsByLanguage, CaptionSegment } from '../../model/store/captionSegments'
import type { CaptionLook } from '../../model/text/captionLooks'
import { withReason } from '../../services/cloudRefusal'
import { withCommand } from '../../services/keyNames'
import type { CaptionAbilities } from '../../services/videoEditorRecords'
import type { EditorContext } from '../editorContext'

const MOVED =
  'The timeline changed while it was listened to, so the captions would stand at the wrong times. Generate them again.'

export type EditorCaptions = ReturnType<typeof useCaptions>

/** Automatic captions of the open project: made, restyled, shown in one language or another, and written to files. */
export function useCaptions(editor: EditorContext) {
  const { comp, props, showToast } = editor
  const isOpen = ref(false)
  /** The dialogs keep their settings, so they stay from the first opening on. */
  const isWanted = ref(false)
  const isExporting = ref(false)
  const busy = ref(false)
  const error = ref('')
  /** How much is done, in percent; 0 while that isn't known. */
  const percent = ref(0)
  // Null until `learnAbilities` has an answer, and again if the host offers none; progress is
  // polled only while this is set.
  const abilities = shallowRef<CaptionAbilities | null>(null)

  /** What of the selected clips can be listened to. */
  const selection = computed(() => {
    // A clip counts when anything linked to it is heard, so a picture without sound is kept for
    // the sake of its linked audio.
    const clips = comp.selectionRange()?.clips.filter(clip => comp.linkedSetOf(clip.id).some(canHear)) ?? []
    // Must come before the span is worked out, since the minimum of an empty list is Infinity.
    if (clips.length === 0) return null
    // Linked clips share a group id and count once: a picture and its sound, selected together,
    // give a count of 1.
    return {
      startMs: Math.min(...clips.map(({ startMs }) => startMs)),
      endMs: Math.max(...clips.map(clipEndMs)),
      count: new Set(clips.map(({ id, linkGroupId }) => linkGroupId ?? id)).size,
    }
  })
  function canHear(clipId: string): boolean {
    const clip = comp.clipById(clipId)
    return clip !== null && isHeard(clip)
  }

  /** How many lines outside the selected clips go when only those are captioned, since a run replaces all lines. */
  const linesElsewhere = computed(() => (selection.value ? linesOutside(selection.value) : 0))
  // A line that only touches the range lies outside it. For a range of 1000–3000, a line of
  // 400–1000 counts, and one of 900–1200 doesn't.
  const linesOutside = ({ startMs, endMs }: { startMs: number; endMs: number }): number =>
    comp.getCaptionSegments().filter(line => line.endMs <= startMs || line.startMs >= endMs).length

  async function learnAbilities(): Promise<void> {
    abilities.value = (await props.captionAbilities?.()) ?? null
  }

  async function generateCaptionTracks({ scope, languages, look }: CaptionRequest): Promise<void> {
    if (!props.generateCaptions || busy.value) return
    busy.value = true
    error.value = ''
    const stopWatching = watchProgress()
    try {
      // Taken once, before the waits, so the lines counted as gone later belong to the same range
      // that was sent, even if the selection changes meanwhile.
      const range = scope === 'selected' ? selection.value : null
      // Has to precede the request; remembered any later, edits made during the wait would go
      // unnoticed.
      const sound = rememberSound(comp)
      const answer = await props.generateCaptions({
        ...comp.exportPayload(),
        ...(range && { rangeStartMs: range.startMs, rangeEndMs: range.endMs }),
      })
      // Thrown so that an empty-handed host ends in the same message as a failed call.
      if (!answer) throw new Error('no answer')
      const { segments, language: spoken = 'en', reason, unheard } = answer
      if (segments.length === 0) {
        error.value = reason || 'No speech found in that audio.'
        return
      }
      const { sets, lacking, shortfall } = await captionSets(segments, spoken, languages)
      await captionFontReady(look)
      // Checked after the last wait. From here to `setCaptionLanguages` nothing is awaited, so no
      // edit can slip in between.
      if (!sound.isKept(segments)) {
        error.value = MOVED
        return
      }
      // The sets keep the order in which the languages were chosen, so the first one that could be
      // had is shown: `es` for `es, en`, but `en` if Spanish is lacking.
      const [active = spoken] = Object.keys(sets)
      // Counted before the new lines are written, because afterwards the old ones can no longer be
      // counted.
      const gone = range ? linesOutside(range) : 0
      const count = comp.setCaptionLanguages(sets, active, look)
      isOpen.value = false
      const goneText =
        gone > 0 && `${countText(gone, 'line')} elsewhere removed. Undo anytime (${withCommand('Z')})`
      tell(count, Object.keys(sets).length, lacking, [shortfall, unheard, goneText])
    } catch (failure) {
      error.value = withReason('Couldn’t generate captions — try again.', failure)
    } finally {
      // Reached by the early returns too, so neither the timer nor `busy` outlives a run.
      stopWatching()
      busy.value = false
    }
  }

  /** Only the cloud of this computer tells how far it is. */
  function watchProgress(): () => void {
    percent.value = 0
    if (!abilities.value) return () => {}
    const timer = setInterval(async () => {
      const share = await props.captionProgress?.()
      // A share of 0.426 shows as 43. A share of 0 or none at all leaves the last figure standing.
      if (share) percent.value = Math.round(100 * share)
    }, 1000)
    return () => clearInterval(timer)
  }

  /** Lines for each chosen language. One that could not be had is left out: other words under its name would be a lie. */
  async function captionSets(segments: CaptionSegment[], spoken: string, languages: string[]) {
    const chosen = languages.length > 0 ? languages : [spoken]
    const targets = chosen
      .filter(code => code !== spoken)
      .map(code => ({ code, label: captionLanguageLabel(code) }))
    // Keeps why translating failed, for the message. The failure is caught here instead of ending
    // the run, so the spoken lines can still be written.
    let refusal: unknown
    const translating = targets.length > 0 ? props.translateCaptions?.(segments, targets) : undefined
    const translations = (await translating?.catch((failure: unknown) => void (refusal = failure))) ?? {}
    // The word times are dropped for translations, since those words are the spoken ones.
    const withoutWords = segments.map(({ startMs, endMs, text }) => ({ startMs, endMs, text }))

    const sets: CaptionsByLanguage = {}
    for (const code of chosen) {
      const texts = translations[code]
      // The spoken language takes the segments as they came, word times included. A translation
      // that is missing or empty gets no set and is named as lacking below.
      if (code === spoken) sets[code] = segments
      else if (texts?.length) sets[code] = translated(withoutWords, texts)
    }
    const names = targets.filter(({ code }) => !sets[code]).map(({ label }) => label)
    const lacking = names.length > 0 && withReason(`none in ${names.join(', ')}: translating failed`, refusal)
    // With only Spanish asked for and none to be had, the spoken lines are written after all, so a
    // run that heard speech never ends without captions.
    if (Object.keys(sets).length === 0) sets[spoken] = segments
    return { sets, lacking, shortfall: shortfallOf(translations, segments.length) }
  }

  /** `more` is what else somebody should know. */
  function tell(
    count: number,
    languages: number,
    lacking: string | false,
    more: (string | false | undefined)[],
  ): void {
    const written = `${countText(count, 'caption')} written`
    const notes = more.filter(Boolean).join(' ')
    const result = lacking ? `${written}, but ${lacking}` : written
    // The pattern gives the sentence exactly one full stop: `2 captions written` gains one, and a
    // reason that already ends in one isn't given a second.
    if (notes) return showToast(`${result.replace(/\.?$/, '.')} ${notes}`, 'warning')
    if (lacking) return showToast(result, 'warning')
    const where = languages > 1 ? ` in ${languages} languages` : ''
    showToast(`✍️ ${countText(count, 'caption')}${where} — edit any, or switch language`)
  }

  async function restyleCaptions(look: CaptionLook): Promise<void> {
    // The font is awaited first, so the new look isn't applied before `captionFontReady` has
    // settled.
    await captionFontReady(look)
    const count = comp.setCaptionStyle(look)
    isOpen.value = false
    if (count > 0) showToast(`🎨 ${countText(count, 'caption')} restyled`)
  }

  return {
    isOpen,
    isWanted,
    isExporting,
    busy,
    error,
    percent,
    abilities,
    selection,
    linesElsewhere,
    learnAbilities,
    generateCaptionTracks,
    restyleCaptions,
    openDialog(): void {
      isWanted.value = isOpen.value = true
      // Not awaited: the dialog opens at once, and the abilities fill in when they arrive.
      void learnAbilities()
    },
    openExport(): void {
      isWanted.value = isExporting.value = true
      void learnAbilities()
    },
    async showCaptionLanguage(code: string): Promise<void> {
      await captionFontReady(comp.captionState.look)
      // The message appears only if the switch is reported as made.
      if (comp.switchCaptionLang(code)) showToast(`Showing ${captionLanguageLabel(code)} captions`)
    },
  }
}
