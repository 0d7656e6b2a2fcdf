/*
 * Checks captions on their way from lines to clips on the timeline and back. Lines are set per
 * language, one language lies on the timeline as text clips, and the others have to follow what is
 * moved, trimmed or cut there. The cases edit those clips through the store, then read either the
 * clips or the lines, often after undo, redo, a switch of language or a save. Word times are
 * relative to their clip in the composition but lie on the timeline in the lines, so some cases
 * add the start of the clip before they compare.
 */
import { describe, expect, test } from 'vitest'
import { captionLookByKey } from '../text/captionLooks'
import { clipOf, compWith, layout } from '../testing/sampleComp'

const line = (startMs: number, endMs: number, text: string) => ({ startMs, endMs, text })
/**
 * The line lasts 1000 ms whatever its text, with a word every 300: “good day” at 0 gives words at
 * 0 and 300 and then a rest.
 */
const spoken = (startMs: number, text: string) => ({
  ...line(startMs, startMs + 1000, text),
  words: text
    .split(' ')
    .map((word, i) => ({ text: word, startMs: startMs + i * 300, endMs: startMs + i * 300 + 300 })),
})
/**
 * Gives whole lines of the active language, not single words.
 */
const words = (comp: ReturnType<typeof compWith>) => comp.getCaptionSegments().map(({ text }) => text)

describe('caption clips', () => {
  test('lie on their own layer and replace those before them', () => {
    const comp = compWith([])
    comp.addCaptionClips([line(0, 500, 'Old')])
    // The line that begins before 0 is moved to 0 and stays 500 ms long, the one of 50 ms is
    // stretched to 120, and the blank one makes no clip, hence 2.
    expect(
      comp.addCaptionClips([line(-20, 480, ' Hello '), line(600, 650, 'You'), line(900, 950, '  ')]),
    ).toBe(2)
    expect(comp.composition.tracks.map(({ label }) => label).slice(0, 2)).toEqual(['Captions', 'Text'])
    const layer = comp.composition.tracks[0]?.id ?? ''
    expect(layout(comp, layer)).toEqual(['Caption 0–500', 'Caption 600–720'])
    expect(words(comp)).toEqual(['Hello', 'You'])
  })

  test('never overlap, and a short one does not move all that follow', () => {
    const comp = compWith([])
    // The first ends where “b” begins. “b” needs 120 ms and so takes 70 from the start of “c”,
    // whose end stays at 2000, which leaves “d” where it was.
    comp.addCaptionClips([
      line(0, 1300, 'a'),
      line(1000, 1050, 'b'),
      line(1050, 2000, 'c'),
      line(2000, 3000, 'd'),
    ])
    expect(layout(comp, comp.composition.tracks[0]?.id ?? '')).toEqual([
      ...['Caption 0–1000', 'Caption 1000–1120', 'Caption 1120–2000', 'Caption 2000–3000'],
    ])
  })

  test('send text that is in their way to another layer, at its own time', () => {
    const comp = compWith([])
    comp.addCaptionClips([line(0, 1000, 'a')])
    const layer = comp.composition.tracks[0]?.id ?? ''
    const title = comp.addTextClip('title', 2000, layer)?.id ?? ''
    comp.addCaptionClips([line(2000, 3000, 'b')])
    expect(clipOf(comp, title)).toMatchObject({ trackId: 'T', startMs: 2000 })
  })

  test.each([
    ['classic', { bold: false, background: 'rgba(0,0,0,0.6)' }],
    ['beast', { background: null, captionAnim: { words: [{ text: 'GOOD' }, { text: 'DAY' }] } }],
  ])('follow the look %s', (key, text) => {
    const comp = compWith([])
    comp.setCaptionLanguages({ en: [spoken(0, 'good day')] }, 'en', captionLookByKey(key))
    expect(comp.composition.clips[0]?.text).toMatchObject(text)
  })
})

// A new word takes over the time of the one it replaces: “Sunday” gets 300 from “day”. A word put
// in shares the time of its neighbour, so “well,” and “good” split 0 to 300 at 150, and two words
// added at the end divide the 300 ms of “all” into steps of 100.
test.each([
  ['good Sunday to all', ['good 0', 'Sunday 300', 'to 600', 'all 900']],
  ['good day', ['good 0', 'day 300']],
  ['well, good day to all', ['well, 0', 'good 150', 'day 300', 'to 600', 'all 900']],
  ['good day to all of you', ['good 0', 'day 300', 'to 600', 'all 900', 'of 1000', 'you 1100']],
  ['', []],
])('a moving caption corrected to “%s” shows just that, at the times it was spoken', (content, shown) => {
  const comp = compWith([])
  const heard = { ...spoken(0, 'good day to all'), endMs: 1200 }
  comp.setCaptionLanguages({ en: [heard] }, 'en', captionLookByKey('karaoke'))
  const caption = () => comp.composition.clips[0]
  const times = () => caption()?.text?.captionAnim?.words.map(({ text, startMs }) => `${text} ${startMs}`)
  // The text is emptied and begun anew on the way, so the times must come from the words as spoken
  // and not from the text just before. One undo then takes back all three changes.
  for (const typed of ['', 'g', content]) comp.updateText(caption()?.id ?? '', { content: typed })
  expect(times()).toEqual(shown)
  comp.undo()
  expect(times()).toEqual(['good 0', 'day 300', 'to 600', 'all 900'])
})

test('the words of a moving caption keep their moments when it is trimmed, cut in two and corrected', () => {
  const comp = compWith([])
  comp.setCaptionLanguages({ en: [spoken(1000, 'one two three')] }, 'en', captionLookByKey('karaoke'))
  const [caption] = comp.composition.clips
  const id = caption?.id ?? ''
  const moments = () =>
    comp.composition.clips.map(({ startMs, text }) =>
      text?.captionAnim?.words.map(word => startMs + word.startMs),
    )
  const spokenAt = [1000, 1300, 1600]
  comp.trimClip(id, 'start', 200)
  expect(moments()).toEqual([spokenAt])
  comp.updateText(id, { content: 'one two free' })
  expect(moments()[0]?.slice(1)).toEqual(spokenAt.slice(1))
  comp.splitAtPlayhead(1500, id)
  // Both halves keep all three words; the first is left out of the comparison, the others are
  // still at 1300 and 1600.
  expect(moments().map(times => times?.slice(1))).toEqual([spokenAt.slice(1), spokenAt.slice(1)])
})

test('captions that were moved or corrected take a new look like all others', () => {
  const comp = compWith([])
  comp.setCaptionLanguages(
    { en: [spoken(1000, 'good day'), spoken(3000, 'all well')] },
    'en',
    captionLookByKey('punch'),
  )
  comp.removeRanges([{ startMs: 0, endMs: 500 }])
  comp.updateText(comp.composition.clips[1]?.id ?? '', { content: 'All’s well' })
  const lines = () =>
    comp.composition.clips.map(({ startMs, text }) => [
      text?.content,
      text?.captionAnim?.words.map(word => `${word.text} ${startMs + word.startMs}`),
    ])
  // Taking out 500 ms at the front moves 1000 to 500 and 3000 to 2500; the corrected “All’s” keeps
  // the time of “all”.
  const expected = [
    ['good day', ['good 500', 'day 800']],
    ['All’s well', ['All’s 2500', 'well 2800']],
  ]
  for (const look of ['neon', 'classic', 'neon']) {
    comp.setCaptionStyle(captionLookByKey(look))
    expect(lines().map(([text]) => text)).toEqual(['good day', 'All’s well'])
    // Word times are compared only under neon; the detour through classic checks that they are
    // still there afterwards.
    if (look === 'neon') expect(lines()).toEqual(expected)
  }
})

describe('languages', () => {
  const bilingual = () => {
    const comp = compWith([])
    comp.setCaptionLanguages({ en: [spoken(0, 'Good day')], de: [line(0, 1000, 'Guten Tag')] }, 'en')
    return comp
  }

  test('keep the edits made on the timeline, and words where only the case changed', () => {
    const comp = bilingual()
    const id = comp.composition.clips[0]?.id ?? ''
    comp.updateText(id, { content: 'GOOD DAY' })
    expect([comp.switchCaptionLang('de'), comp.switchCaptionLang('fr')]).toEqual([true, false])
    // A change of case alone counts as no correction: the words stay, and so does “Good day” when
    // English returns.
    expect(comp.captionSegmentsByLang().en?.[0]?.words).toHaveLength(2)
    comp.updateText(comp.composition.clips[0]?.id ?? '', { content: 'Hallo' })
    comp.switchCaptionLang('en')
    expect([words(comp), comp.captionSegmentsByLang().de?.[0]?.text]).toEqual([['Good day'], 'Hallo'])
  })

  test('are saved with their look, and a project without them says nothing of it', () => {
    const comp = bilingual()
    comp.setCaptionStyle(captionLookByKey('neon'))
    comp.switchCaptionLang('de')
    const again = compWith([])
    again.syncActiveCaptions()
    expect(again.snapshotForSave().composition).not.toHaveProperty('captions')
    again.loadComposition(JSON.parse(JSON.stringify(comp.snapshotForSave().composition)))
    expect(again.snapshotForSave()).toEqual(comp.snapshotForSave())
    expect([again.captionState, words(again)]).toEqual([comp.captionState, ['Guten Tag']])
    again.switchCaptionLang('en')
    // The look needs the word times, which must have come through the save although German was
    // active then.
    expect(again.composition.clips[0]?.text?.captionAnim?.words).toHaveLength(2)
    again.loadComposition({})
    expect(again.captionState.languages).toEqual([])
  })

  test('their look is undone with them, and saved also where there is but one', () => {
    const comp = compWith([])
    comp.setCaptionStyle(captionLookByKey('neon'))
    comp.addCaptionClips([line(0, 1000, 'Hi')])
    const again = compWith([])
    again.loadComposition(comp.snapshotForSave().composition)
    expect(again.captionState.look.key).toBe('neon')
    again.setCaptionStyle(captionLookByKey('impact'))
    again.undo()
    expect(again.captionState.look.key).toBe('neon')
    again.redo()
    expect(again.captionState.look.key).toBe('impact')
  })

  // “constructor” is a name that plain objects inherit, so a bare lookup would find something
  // there that nobody stored. The lines of “de” fail in different ways: one is null, one has a
  // number for text and one has no valid start.
  test.each([
    null,
    { active: 'en' },
    {
      active: 'constructor',
      byLang: { en: 'x', de: [null, { text: 5 }, { text: 'Hi', startMs: NaN, endMs: 1 }] },
    },
  ])('damaged ones (%j) cost no more than themselves', captions => {
    const comp = compWith([])
    comp.loadComposition({ captions })
    comp.addCaptionClips([line(0, 1000, 'Hi')])
    const { languages } = comp.captionState
    comp.setCaptionStyle(captionLookByKey('classic'))
    // The captions on the timeline belong to no stored language, so the new look files them under
    // “original”.
    expect(comp.captionState.languages).toEqual([...languages, 'original'])
    comp.switchCaptionLang('de')
    expect(comp.captionState.languages).not.toContain('constructor')
  })

  const subtitled = () => {
    const comp = compWith([])
    // Gives lines of 1000 ms at 1000, 3000 and 5000, the same in both languages, with only English
    // on the timeline.
    const lines = (...texts: string[]) => texts.map((text, i) => line(1000 + i * 2000, 2000 + i * 2000, text))
    comp.setCaptionLanguages({ en: lines('one', 'two', 'three'), de: lines('eins', 'zwei', 'drei') }, 'en')
    return comp
  }
  type Comp = ReturnType<typeof subtitled>
  const captionOf = (comp: Comp, text: string) =>
    comp.composition.clips.find(clip => clip.text?.content === text)?.id ?? ''

  // The edits touch the English clips, and the German lines must come out as listed. In the first
  // case “zwei” lies inside the second range and goes, while “drei” loses 500 and 1600 ms before
  // it and moves from 5000 to 2900.
  test.each<[string, (comp: Comp) => unknown, string[]]>([
    [
      'a removed range',
      comp =>
        comp.removeRanges([
          { startMs: 0, endMs: 500 },
          { startMs: 2900, endMs: 4500 },
        ]),
      ['eins 500–1500', 'drei 2900–3900'],
    ],
    [
      'a range within a line',
      comp => comp.removeRanges([{ startMs: 1300, endMs: 1600 }]),
      ['eins 1000–1700', 'zwei 2700–3700', 'drei 4700–5700'],
    ],
    [
      'a move',
      comp => comp.moveClip(captionOf(comp, 'two'), 3300),
      ['eins 1000–2000', 'zwei 3300–4300', 'drei 5000–6000'],
    ],
    [
      'a trim',
      comp => comp.trimClip(captionOf(comp, 'two'), 'start', 200),
      ['eins 1000–2000', 'zwei 3200–4000', 'drei 5000–6000'],
    ],
    [
      'a cut in two',
      comp => comp.splitAtPlayhead(3500, captionOf(comp, 'two')),
      ['eins 1000–2000', 'zwei 3000–4000', 'drei 5000–6000'],
    ],
    [
      'a copy',
      comp => {
        // Only the caption itself leads its translation; the copy at 8000 neither moves “zwei” nor
        // adds a line.
        comp.selectClip(captionOf(comp, 'two'))
        comp.copySelection()
        comp.pasteClips(8000)
      },
      ['eins 1000–2000', 'zwei 3000–4000', 'drei 5000–6000'],
    ],
  ])('that do not show follow %s, also after undo and redo', (_, edit, expected) => {
    const comp = subtitled()
    const german = () =>
      comp.captionSegmentsByLang().de?.map(({ text, startMs, endMs }) => `${text} ${startMs}–${endMs}`)
    const before = german()
    edit(comp)
    expect(german()).toEqual(expected)
    comp.undo()
    expect(german()).toEqual(before)
    comp.redo()
    // Syncing after the redo must not apply the same shift a second time, and German has to appear
    // on the timeline at the very times it was reported with.
    comp.syncActiveCaptions()
    comp.switchCaptionLang('de')
    expect(
      comp.getCaptionSegments().map(({ text, startMs, endMs }) => `${text} ${startMs}–${endMs}`),
    ).toEqual(expected)
  })

  test('undoing a switch keeps every translation', () => {
    const comp = bilingual()
    comp.switchCaptionLang('de')
    comp.undo()
    expect([comp.captionState.active, words(comp)]).toEqual(['en', ['Good day']])
    comp.switchCaptionLang('en')
    comp.switchCaptionLang('de')
    expect(words(comp)).toEqual(['Guten Tag'])
  })
})

test('a look alone is kept until there are captions, then takes over those of the timeline', () => {
  const comp = compWith([])
  // Returns how many captions took the look. With none there is nothing to undo, yet the look is
  // kept for those to come.
  expect(comp.setCaptionStyle(captionLookByKey('neon'))).toBe(0)
  expect([comp.captionState.look.key, comp.canUndo]).toEqual(['neon', false])
  comp.addCaptionClips([line(0, 1000, 'Hi')])
  expect(comp.setCaptionStyle(captionLookByKey('classic'))).toBe(1)
  expect(comp.captionState).toMatchObject({ active: 'original', languages: ['original'], hasCaptions: true })
})
