import { FX_CATALOG } from '../../../model/fx/catalog'
import type { FxCatalogEntry } from '../../../model/fx/entry'

/** Say nothing about an effect when asked for; the catalogue's own texts keep them. */
const FX_STOP_WORDS = new Set(
  (
    'the a an make it my this that to of and or with for on in into up like some add put want i me ' +
    'video text title clip effect'
  ).split(' '),
)

export function fxSearchTokens(text: string, keepStopWords = false): string[] {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9\s-]/g, ' ')
    .split(/[\s-]+/)
    .filter(token => token.length > 1 && (keepStopWords || !FX_STOP_WORDS.has(token)))
}

/** 1 for the same word, less for its beginning, least for its inside. */
export function fxTokenMatch(token: string, words: readonly string[]): number {
  if (words.includes(token)) return 1
  if (words.some(word => word.startsWith(token))) return 0.7
  return token.length >= 4 && words.some(word => word.includes(token)) ? 0.4 : 0
}

const FX_SEARCH_INDEX = FX_CATALOG.map(entry => ({
  entry,
  title: fxSearchTokens(entry.title, true),
  tags: fxSearchTokens([...entry.tags, entry.category].join(' '), true),
  body: fxSearchTokens(entry.description, true),
}))

export interface FxSearchHit {
  entry: FxCatalogEntry
  score: number
}

const ranked = (hits: FxSearchHit[]) =>
  hits.sort((a, b) => b.score - a.score || a.entry.title.localeCompare(b.entry.title))

/** Ranks by words alone. A query that says nothing finds everything, in the order given. */
export function scoreFxLexical(
  query: string,
  entries: readonly FxCatalogEntry[] = FX_CATALOG,
): FxSearchHit[] {
  const tokens = fxSearchTokens(query)
  if (tokens.length === 0) return entries.map(entry => ({ entry, score: 1 }))
  const asked = new Set(entries)
  const hits: FxSearchHit[] = []
  for (const { entry, title, tags, body } of FX_SEARCH_INDEX) {
    if (!asked.has(entry)) continue
    const bests = tokens.map(token =>
      Math.max(fxTokenMatch(token, title), 0.8 * fxTokenMatch(token, tags), 0.45 * fxTokenMatch(token, body)),
    )
    const matched = bests.filter(best => best > 0).length
    if (matched === 0) continue
    const mean = bests.reduce((sum, best) => sum + best, 0) / tokens.length
    hits.push({ entry, score: mean * (0.6 + (0.4 * matched) / tokens.length) })
  }
  return ranked(hits)
}

/** By catalogue key, −1 to 1. */
export type FxSimilarities = ReadonlyMap<string, number>

const SIMILAR_FROM = 0.32

/** Adds to the words what the meaning says; entries that the words missed need to be similar enough. */
export function blendFxScores(
  hits: readonly FxSearchHit[],
  similarities: FxSimilarities,
  entries: readonly FxCatalogEntry[] = FX_CATALOG,
  threshold = SIMILAR_FROM,
): FxSearchHit[] {
  const byWords = new Map(hits.map(({ entry, score }) => [entry.key, score]))
  const blended = entries.flatMap(entry => {
    const lexical = byWords.get(entry.key)
    const similarity = similarities.get(entry.key)
    if (lexical === undefined && (similarity === undefined || similarity < threshold)) return []
    const lift = Math.max(0, ((similarity ?? 0) - SIMILAR_FROM) / (1 - SIMILAR_FROM))
    return { entry, score: (lexical ?? 0) * 0.65 + lift * 0.5 }
  })
  return ranked(blended)
}
