/*
 * Keeps the choices of a tidy review: the thresholds, and the ids of cuts a person has rejected.
 * The plan is computed anew whenever the analysis or a threshold changes, and the ticked cuts are
 * that plan without the rejected ids.
 */
import { computed, ref } from 'vue'
import { planTidyCuts, TIDY_DEFAULTS, withoutPunctuation, type TidyAnalysis, type TidyCut } from './tidyCuts'

/**
 * Adds lengths without looking for overlaps; cuts of one plan lie apart, so nothing counts twice.
 */
export const lengthOf = (cuts: readonly TidyCut[]): number =>
  cuts.reduce((sum, { startMs, endMs }) => sum + endMs - startMs, 0)

/** Which of the proposed cuts a person keeps. A cut stays unticked while thresholds change. */
export function useTidyReview(analysisNow: () => TidyAnalysis | null) {
  const minSilenceMs = ref(TIDY_DEFAULTS.minSilenceMs)
  const removeFillers = ref(TIDY_DEFAULTS.removeFillers)
  // Holds rejections rather than choices, so a newly proposed cut starts ticked. An id is the kind
  // and the start, so a cut whose start moves counts as new.
  const unticked = ref(new Set<string>())

  const cuts = computed(() => {
    const analysis = analysisNow()
    if (!analysis) return []
    return planTidyCuts(analysis.words, analysis.analyzedStartMs, analysis.analyzedEndMs, {
      minSilenceMs: minSilenceMs.value,
      padMs: TIDY_DEFAULTS.padMs,
      removeFillers: removeFillers.value,
    })
  })
  const ticked = computed(() => cuts.value.filter(({ id }) => !unticked.value.has(id)))
  // Also true when there are no cuts at all.
  const isAllTicked = computed(() => ticked.value.length === cuts.value.length)

  /** Each filler word with its number, the most frequent first. */
  const tally = computed(() => {
    const counts = new Map<string, number>()
    for (const { text, filler } of analysisNow()?.words ?? []) {
      if (!filler) continue
      const word = withoutPunctuation(text).toLowerCase()
      counts.set(word, (counts.get(word) ?? 0) + 1)
    }
    // The sort is stable: words with equal counts stay in the order in which they were first
    // heard.
    return [...counts].sort(([, a], [, b]) => b - a)
  })

  return {
    minSilenceMs,
    removeFillers,
    cuts,
    ticked,
    isAllTicked,
    tally,
    isTicked: (id: string) => !unticked.value.has(id),
    toggle(id: string): void {
      // Set.delete tells whether the id was there, so one call both ticks an unticked cut and
      // detects a ticked one.
      if (!unticked.value.delete(id)) unticked.value.add(id)
    },
    toggleAll(): void {
      // Replaces the whole set, so rejections of cuts that are not proposed right now are
      // forgotten too.
      unticked.value = new Set(isAllTicked.value ? cuts.value.map(({ id }) => id) : [])
    },
    startAfresh(): void {
      minSilenceMs.value = TIDY_DEFAULTS.minSilenceMs
      removeFillers.value = TIDY_DEFAULTS.removeFillers
      unticked.value = new Set()
    },
  }
}
