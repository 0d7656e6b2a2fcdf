/*
 * Tests the effect search in three parts: the score from words, the score from embedding vectors,
 * and the texts on the cards. The word tests work on the real catalogue, so their numbers depend
 * on the titles and tags of its entries. The tests by meaning replace the cloud request with a spy
 * and load the module afresh, because it keeps its promises in module state.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { FX_CATALOG, fxEntry } from '../../../model/fx/catalog'
import type { FxCatalogEntry } from '../../../model/fx/entry'
import { installEditorShell } from '../../../services/editorShell'
import { VideoEditorApi } from '../../../services/videoEditorApi'
import { fxObstacle, shortDescription } from './fxCards'
import { blendFxScores, fxSearchTokens, fxTokenMatch, scoreFxLexical } from './fxSearch'

const entryOf = (key: string): FxCatalogEntry => {
  const entry = fxEntry(key)
  if (!entry) throw new Error(`no effect ${key}`)
  return entry
}
const scoreOf = (query: string, key: string) =>
  scoreFxLexical(query).find(({ entry }) => entry.key === key)?.score

describe('search by words', () => {
  test('reads a query', () => {
    // Make, the and a are stop words, é becomes a space, and the hyphen splits old from film.
    expect(fxSearchTokens('Make the Old-film, LOOK! é a')).toEqual(['old', 'film', 'look'])
    const words = ['snowfall', 'flare']
    const tokens = ['flare', 'sno', 'now', 'lare', 'fog']
    // The token now lies inside snowfall but has three letters, and a match inside a word needs
    // four, so it scores 0; lare has four and scores 0.4.
    expect(tokens.map(token => fxTokenMatch(token, words))).toEqual([1, 0.7, 0, 0.4, 0])
  })

  test('weighs title, tags and description, and how many words matched', () => {
    // An exact tag counts 0.8, more than the 0.7 for the beginning of a title word. For sno the
    // title's 0.7 beats the tag's 0.8 * 0.7 = 0.56.
    expect(scoreOf('snow', 'snow')).toBeCloseTo(0.8)
    expect(scoreOf('sno', 'snow')).toBeCloseTo(0.7)
    // The mean is (0.8 + 0) / 2 = 0.4, and one match out of two words scales it by 0.6 + 0.4 / 2 =
    // 0.8, giving 0.32.
    expect(scoreOf('snow zzz', 'snow')).toBeCloseTo(0.32)
    expect(scoreFxLexical('zzz')).toEqual([])
    // The score is negated so that one ascending comparison puts the best first and equal scores
    // in order of title.
    const titles = scoreFxLexical('light').map(({ entry, score }) => [-score, entry.title] as const)
    expect(titles).toEqual(titles.toSorted((a, b) => a[0] - b[0] || a[1].localeCompare(b[1])))
  })

  test.each(['', 'the video', 'a'])('"%s" finds everything in the order of the catalogue', query => {
    expect(scoreFxLexical(query)).toEqual(FX_CATALOG.map(entry => ({ entry, score: 1 })))
  })

  test('meaning lifts what the words found, and finds more', () => {
    const [snow, fog, rain] = ['snow', 'fog', 'rain'].map(entryOf) as [
      FxCatalogEntry,
      FxCatalogEntry,
      FxCatalogEntry,
    ]
    const similarities = new Map([
      ['snow', 0.32],
      ['fog', 0.66],
      ['rain', 0.31],
    ])
    // Snow keeps 0.5 * 0.65 = 0.325, as a similarity of 0.32 adds no lift. Fog has no word score
    // but gains (0.66 - 0.32) / 0.68 * 0.5 = 0.25. Rain, at 0.31, is below the threshold and drops
    // out.
    const blended = blendFxScores([{ entry: snow, score: 0.5 }], similarities, [fog, rain, snow])
    expect(blended.map(({ entry, score }) => [entry.key, +score.toFixed(3)])).toEqual([
      ['snow', 0.325],
      ['fog', 0.25],
    ])
  })
})

describe('search by meaning', () => {
  const embed = vi.spyOn(VideoEditorApi, 'embedFxTexts')
  // Texts that mention snow point one way and the rest at a right angle to it, so similarities
  // come out as exactly 1 or 0.
  const answer = (texts: string[]) => ({
    success: true,
    data: { model: 'm', vectors: texts.map(text => (/snow/i.test(text) ? [1, 0] : [0, 1])) },
  })
  const freshSearch = async () => {
    // Acts like a new page: the promises kept by the module are gone while localStorage stays.
    vi.resetModules()
    const [{ useFxSemanticSearch }, shells, api] = await Promise.all([
      import('./fxMeaning'),
      import('../../../services/editorShell'),
      import('../../../services/videoEditorApi'),
    ])
    shells.installEditorShell({
      platform: 'web',
      capabilities: {},
      connection: { apiBase: '', orgId: 'org' },
    })
    // The fresh import has its own class, so the spy has to be put on it again.
    api.VideoEditorApi.embedFxTexts = VideoEditorApi.embedFxTexts
    return useFxSemanticSearch()
  }
  beforeEach(() => {
    localStorage.clear()
    embed.mockReset().mockImplementation((_org, texts) => Promise.resolve(answer(texts) as never))
  })
  afterEach(() => installEditorShell(null))

  test('asks once for the catalogue and once for a query, and remembers the catalogue', async () => {
    const search = await freshSearch()
    // Both spellings are trimmed and lowercased to the same key, so they share a request.
    const [first, second] = await Promise.all([search.similarities('snowy'), search.similarities(' Snowy ')])
    expect(first?.get('snow')).toBe(1)
    expect(first?.get('fade')).toBe(0)
    expect(second).toEqual(first)
    expect(embed.mock.calls.map(([, texts]) => texts.length)).toEqual([FX_CATALOG.length, 1])

    // The new module reads the catalogue from storage and asks for the query alone.
    await (await freshSearch()).similarities('snowy')
    expect(embed.mock.calls.map(([, texts]) => texts.length)).toEqual([FX_CATALOG.length, 1, 1])
  })

  test('a store that lacks an effect is made anew; a cloud that fails leaves the words', async () => {
    await (await freshSearch()).similarities('snow')
    const stored = JSON.parse(localStorage.getItem('tovu-mallo:fx-vectors') ?? '')
    delete stored.vectors.snow
    localStorage.setItem('tovu-mallo:fx-vectors', JSON.stringify(stored))
    embed.mockReset().mockRejectedValue(new Error('offline'))
    const search = await freshSearch()
    expect(await search.similarities('snow')).toBeNull()
    expect(await search.similarities('snow')).toBeNull()
    // The short store forces one request for the catalogue. Its failure is remembered, so the
    // second search sends nothing, and the query is never embedded.
    expect(embed).toHaveBeenCalledTimes(1)
  })
})

describe('cards', () => {
  test('say why an effect can not be used', () => {
    const forTitles = FX_CATALOG.find(({ layers }) => layers.join() === 'text,shape') ?? entryOf('fade')
    expect(fxObstacle(forTitles, 'none')).toBe('Select a clip first')
    expect(fxObstacle(forTitles, 'audio')).toBe('Not for sound')
    expect(fxObstacle(forTitles, 'video')).toBe('For a text, a shape')
    expect(fxObstacle(forTitles, 'text')).toBeNull()
    // A transition goes on a cut, so it needs no selected clip.
    expect(fxObstacle(entryOf('tr-fade'), 'none')).toBeNull()
  })
  test('show one short sentence', () => {
    expect(shortDescription('Falls softly. Then melts.')).toBe('Falls softly.')
    // The sentence has 150 characters, over the limit of 110, so 107 are kept and the ellipsis
    // added.
    expect(shortDescription(`${'x'.repeat(149)}. More.`)).toBe(`${'x'.repeat(107)}…`)
  })
})
