/*
 * Exercises captioning and tidying together on one project with a single 5000 ms clip that is
 * heard and selected. The speech service is a mock whose answers each test sets, so an answer can
 * be empty, refused, or arrive after an edit. Results are read from three places: the composition,
 * the list of toasts and the `error` refs. Failures that keep a dialog open belong in `error`,
 * while finished runs end in a toast.
 */
import { expect, test, vi } from 'vitest'
import { captionLookByKey } from '../../model/text/captionLooks'
import { exportedCaptions } from '../../media-tools/captions/exportedCaptions'
import { CloudRefusal } from '../../services/cloudRefusal'
import type { EditorProps } from '../editorContract'
import { editorWith, video } from '../testing/openEditor'
import { useCaptions } from './useCaptions'
import { useTidying } from './useTidying'

/**
 * Only the first segment has word times, so both shapes of a line pass through the code. The
 * second ends at 2000, well inside the 5000 ms clip.
 */
const segments = [
  { startMs: 0, endMs: 900, text: 'hello', words: [{ text: 'hello', startMs: 100, endMs: 800 }] },
  { startMs: 900, endMs: 2000, text: 'friend' },
]
const look = captionLookByKey('classic')

/**
 * `given` is spread last, so a test can add abilities such as `translateCaptions`. Selecting the
 * clip matters: the runs with scope `selected` take their range from it.
 */
function talkingProject(given: EditorProps = {}) {
  const generateCaptions = vi.fn().mockResolvedValue({ segments, words: [], language: 'en' })
  const opened = editorWith({ generateCaptions, ...given })
  opened.comp.init([video('talk', 5000)])
  opened.comp.selectClip(opened.comp.composition.clips[0]?.id ?? null)
  const captions = opened.run(() => useCaptions(opened.editor))
  const tidying = opened.run(() => useTidying(opened.editor, () => Promise.resolve()))
  return { ...opened, captions, tidying, generateCaptions }
}

const spanish = { es: ['hola', 'amigo'] }
// The spoken language is `en` in each row. The first language that could be written is the one
// shown, and a language with no translation is left out and named in the toast. The last row asks
// for Spanish alone and gets none, so the spoken lines are written instead of nothing.
test.each([
  {
    languages: ['es', 'en'],
    translations: spanish,
    shown: 'es',
    sets: ['es', 'en'],
    says: '2 captions in 2 lang',
  },
  {
    languages: ['es'],
    translations: { es: ['hola'] },
    shown: 'es',
    sets: ['es'],
    says: 'Only 1 of 2 lines came back in Spanish',
  },
  { languages: ['en'], translations: null, shown: 'en', sets: ['en'], says: '✍️ 2 captions — edit any' },
  { languages: ['en', 'es'], translations: null, shown: 'en', sets: ['en'], says: 'none in Spanish' },
  { languages: ['es'], translations: null, shown: 'en', sets: ['en'], says: 'none in Spanish' },
])('$languages asked for, $sets written', async ({ languages, translations, shown, sets, says }) => {
  const translateCaptions = () => Promise.resolve(translations)
  const { comp, captions, toasts } = talkingProject({ translateCaptions })
  captions.isOpen.value = true
  await captions.generateCaptionTracks({ scope: 'all', languages, look })
  expect(comp.captionState).toMatchObject({ active: shown, languages: sets })
  expect(toasts.at(-1)).toContain(says)
  expect(captions.isOpen.value).toBe(false)
  // Where Spanish came back for one line of two, the second line keeps its spoken text, `friend`.
  if (shown === 'es') {
    expect(comp.getCaptionSegments().map(({ text }) => text)).toEqual([
      'hola',
      translations?.es[1] ?? 'friend',
    ])
  }
})

test('a run that fails says so in the dialog, and a part is asked for by its times', async () => {
  const { comp, captions, generateCaptions } = talkingProject()
  // Called three times in a row, which also proves that `busy` is released after a failure;
  // otherwise the later calls would return at once and leave `error` as it was.
  const generate = () => captions.generateCaptionTracks({ scope: 'selected', languages: ['en'], look })
  generateCaptions.mockResolvedValueOnce(null)
  await generate()
  expect(captions.error.value).toBe('Couldn’t generate captions — try again.')
  generateCaptions.mockRejectedValueOnce(new CloudRefusal('No minutes are left.'))
  await generate()
  expect(captions.error.value).toBe('Couldn’t generate captions — try again. No minutes are left.')
  // An answer without segments is no exception: its own reason is shown alone, without the general
  // sentence before it.
  generateCaptions.mockResolvedValueOnce({ segments: [], words: [], reason: 'pocketsphinx is missing.' })
  await generate()
  expect(captions.error.value).toBe('pocketsphinx is missing.')
  expect(comp.captionState.hasCaptions).toBe(false)
  // The range is the span of the selected clip, not of the lines that came back.
  expect(generateCaptions.mock.lastCall?.[0]).toMatchObject({ rangeStartMs: 0, rangeEndMs: 5000 })
})

test('a translation that is refused says why, and the spoken lines stay', async () => {
  const translateCaptions = () => Promise.reject(new CloudRefusal('No minutes are left.'))
  const { comp, captions, toasts } = talkingProject({ translateCaptions })
  await captions.generateCaptionTracks({ scope: 'all', languages: ['en', 'es'], look })
  expect(toasts.at(-1)).toBe(
    '2 captions written, but none in Spanish: translating failed. No minutes are left.',
  )
  expect(comp.captionState.languages).toEqual(['en'])
  // An export is stricter than the dialog: the same refusal rejects the whole export instead of
  // leaving the language out.
  const exporting = exportedCaptions(segments, ['srt'], ['es'], translateCaptions)
  await expect(exporting).rejects.toThrow('Translation failed — try again. No minutes are left.')
})

test('captions for a part say how many lines elsewhere go, and undo brings those back', async () => {
  const { comp, captions, toasts } = talkingProject()
  // The added line starts at 6000, after the selected clip's end at 5000, so it alone counts as
  // elsewhere. The other two overlap the clip.
  comp.addCaptionClips([...segments, { startMs: 6000, endMs: 7000, text: 'corrected by hand' }])
  expect(captions.linesElsewhere.value).toBe(1)
  await captions.generateCaptionTracks({ scope: 'selected', languages: ['en'], look })
  expect(toasts.at(-1)).toBe('2 captions written. 1 line elsewhere removed. Undo anytime (Ctrl+Z)')
  comp.undo()
  expect(comp.getCaptionSegments().at(-1)?.text).toBe('corrected by hand')
  // With scope `all` there is no range and so no count of lines elsewhere, which brings back the
  // plain message.
  await captions.generateCaptionTracks({ scope: 'all', languages: ['en'], look })
  expect(toasts.at(-1)).toContain('edit any')
})

test('what could not be listened to is told with the captions and with the pauses', async () => {
  const { captions, tidying, toasts, generateCaptions } = talkingProject()
  const unheard = 'A recording is missing.'
  // A lasting answer rather than a single one, since captioning and tidying each ask once. The
  // word must not be blank, or the analysis would stop at finding no speech.
  generateCaptions.mockResolvedValue({ segments, words: [{ text: 'hi', startMs: 0, endMs: 900 }], unheard })
  await captions.generateCaptionTracks({ scope: 'all', languages: ['en'], look })
  expect(toasts.at(-1)).toBe(`2 captions written. ${unheard}`)
  await tidying.analyseAudioForTidy()
  expect(tidying.analysis.value).toMatchObject({ unheard })
})

test('only clips that can be heard are offered as a part', () => {
  const { comp, captions } = talkingProject()
  expect(captions.selection.value).toEqual({ startMs: 0, endMs: 5000, count: 1 })
  // The expectation below rests on the selection moving off the talking clip when a title is
  // added.
  comp.addTextClip('title', 0)
  expect(captions.selection.value).toBeNull()
})

test('pauses are cut in one step, and silence is not listened to', async () => {
  const { comp, tidying, toasts, generateCaptions } = talkingProject()
  // No analysis has run, so there is no remembered sound to compare with and the cuts go through.
  // They take 1200 and 900 ms, together the 2.1s of the message.
  tidying.applyTidyCuts([
    { startMs: 0, endMs: 1200 },
    { startMs: 3000, endMs: 3900 },
  ])
  expect(toasts.at(-1)).toBe('🧹 2 cuts — 2.1s shorter. Undo anytime (Ctrl+Z)')
  comp.undo()
  expect(comp.durationMs).toBe(5000)
  tidying.applyTidyCuts([{ startMs: 0, endMs: 30 }])
  expect(toasts.at(-1)).toBe('Nothing to remove on the main track')

  // A word that is only a space counts as nothing said, even though it spans the whole clip.
  generateCaptions.mockResolvedValueOnce({ segments: [], words: [{ text: ' ', startMs: 0, endMs: 5000 }] })
  await tidying.analyseAudioForTidy()
  expect(tidying.error.value).toContain('No speech was heard')
  expect(tidying.analysis.value).toBeNull()

  for (const { id } of comp.composition.clips) comp.updateClip(id, { muted: true })
  await tidying.analyseAudioForTidy()
  expect(tidying.error.value).toContain('Add a clip with sound first')
  // The one call is the silent answer above; with each clip muted, the analysis stops before it
  // asks the service.
  expect(generateCaptions).toHaveBeenCalledOnce()
})

test('times that were found before the timeline changed are not applied to it', async () => {
  const { comp, captions, tidying, toasts, generateCaptions } = talkingProject()
  const id = comp.selectedClipId ?? ''
  // Words at 0–500 and 3000–3500 leave a pause between them, and the cut of 600–2900 further down
  // lies inside it.
  const words = [0, 3000].map(startMs => ({ text: 'Hi', startMs, endMs: startMs + 500 }))
  const answer = { segments, words, language: 'en' }
  // Runs the edit inside the mocked call, so it falls after the sound was remembered and before
  // the answer is used.
  const whileListening = (edit: () => void) =>
    generateCaptions.mockImplementationOnce(async () => {
      edit()
      return answer
    })

  // The source is shortened to 1500 ms, while the second segment runs until 2000.
  whileListening(() => comp.setClipSource(id, { inMs: 0, durationMs: 1500 }))
  await captions.generateCaptionTracks({ scope: 'all', languages: ['en'], look })
  expect(captions.error.value).toContain('Generate them again')
  expect(comp.captionState.hasCaptions).toBe(false)
  comp.undo()

  // Grouped as one step, so the single undo below takes the whole speed change back.
  whileListening(() => comp.asOneStep(() => comp.setClipSpeed(id, 2)))
  await tidying.analyseAudioForTidy()
  expect(tidying.error.value).toContain('Try again')
  comp.undo()

  generateCaptions.mockResolvedValueOnce(answer)
  await tidying.analyseAudioForTidy()
  expect(tidying.analysis.value).toMatchObject({ words })
  // This edit comes after a successful analysis, so it is the check in `applyTidyCuts` that has to
  // refuse. The unchanged length of 5000 shows that nothing was cut.
  comp.setClipReversed(id, true)
  tidying.applyTidyCuts([{ startMs: 600, endMs: 2900 }])
  expect(tidying.error.value).toContain('Try again')
  expect(comp.durationMs).toBe(5000)
  // Each refusal is told through `error` only; a toast here would mean that some run had gone
  // through.
  expect(toasts).toEqual([])
})
