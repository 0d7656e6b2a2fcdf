import { lengthLabel } from '../../model/time'

export interface TranscriptWord {
  text: string
  startMs: number
  endMs: number
  /** An "um" or "uh". */
  filler?: boolean
}

export interface TidyAnalysis {
  words: readonly TranscriptWord[]
  /** The part of the timeline that was listened to. */
  analyzedStartMs: number
  analyzedEndMs: number
  /** Why some of it could not be listened to. Nothing is proposed there. */
  unheard?: string
}

export interface TidyOptions {
  /** Shorter silences stay. */
  minSilenceMs: number
  /** What stays of a pause beside speech. */
  padMs: number
  removeFillers: boolean
}

export const TIDY_DEFAULTS: TidyOptions = { minSilenceMs: 600, padMs: 80, removeFillers: true }

export interface TidyCut {
  id: string
  kind: 'silence' | 'filler'
  startMs: number
  endMs: number
  label: string
}

const FILLER_MARGIN_MS = 30
const SHORTEST_PAUSE_CUT_MS = 120

/** A filler word as it is named: without the punctuation after it. */
export const withoutPunctuation = (text: string) => text.replace(/[.,!?;]+$/, '')

/** Proposes what to cut out of a recording: long pauses and filler words. */
export function planTidyCuts(
  words: readonly TranscriptWord[],
  analyzedStartMs: number,
  analyzedEndMs: number,
  options: TidyOptions,
): TidyCut[] {
  const spoken = words.filter(({ text }) => text.trim()).toSorted((a, b) => a.startMs - b.startMs)
  const range = { startMs: analyzedStartMs, endMs: analyzedEndMs }
  const fillers = options.removeFillers ? fillerCuts(spoken, range) : []
  return mergeTidyCuts([...pauseCuts(spoken, range, options), ...fillers])
}

interface Range {
  startMs: number
  endMs: number
}

function pauseCuts(spoken: readonly TranscriptWord[], range: Range, options: TidyOptions): TidyCut[] {
  const { minSilenceMs, padMs } = options
  const shortestMs = Math.max(SHORTEST_PAUSE_CUT_MS, minSilenceMs - 2 * padMs)
  const cuts: TidyCut[] = []
  // Where people talk over each other, the one who ends last counts.
  let spokenUntilMs = -Infinity
  for (let i = 0; i <= spoken.length; i++) {
    const before = spoken[i - 1]
    const after = spoken[i]
    spokenUntilMs = Math.max(spokenUntilMs, before?.endMs ?? -Infinity)
    const fromMs = before ? spokenUntilMs : range.startMs
    const toMs = after?.startMs ?? range.endMs
    if (toMs - fromMs < minSilenceMs) continue
    const startMs = before ? fromMs + padMs : fromMs
    const endMs = after ? toMs - padMs : toMs
    if (endMs - startMs >= shortestMs)
      cuts.push(cutOf('silence', startMs, endMs, pauseLabel(endMs - startMs)))
  }
  return cuts
}

function fillerCuts(spoken: readonly TranscriptWord[], range: Range): TidyCut[] {
  return spoken.flatMap((word, i) => {
    const startMs = Math.max(spoken[i - 1]?.endMs ?? range.startMs, word.startMs - FILLER_MARGIN_MS)
    const endMs = Math.min(spoken[i + 1]?.startMs ?? range.endMs, word.endMs + FILLER_MARGIN_MS)
    if (!word.filler || endMs <= startMs) return []
    return [cutOf('filler', startMs, endMs, `“${withoutPunctuation(word.text)}”`)]
  })
}

const pauseLabel = (ms: number) => `${lengthLabel(ms)} pause`

function cutOf(kind: TidyCut['kind'], startMs: number, endMs: number, label: string): TidyCut {
  const start = Math.round(startMs)
  return { id: `${kind}@${start}`, kind, startMs: start, endMs: Math.round(endMs), label }
}

/** Joins cuts that touch or overlap; what holds a pause is one. */
export function mergeTidyCuts(cuts: readonly TidyCut[]): TidyCut[] {
  const merged: TidyCut[] = []
  for (const cut of cuts.toSorted((a, b) => a.startMs - b.startMs)) {
    const last = merged.at(-1)
    if (!last || cut.startMs > last.endMs) {
      merged.push({ ...cut })
      continue
    }
    last.endMs = Math.max(last.endMs, cut.endMs)
    if (last.kind === 'filler' && cut.kind === 'filler') continue
    Object.assign(last, { kind: 'silence', label: pauseLabel(last.endMs - last.startMs) })
  }
  return merged
}
