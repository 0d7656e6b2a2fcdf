/*
 * Checks the voice tools without a component or a network: the length text, the edits of a voice
 * block on a real composition store, the search for footage and voices, and the colours of faces.
 * The tests on blocks share `voiceBlock`, which builds a fresh store each time, so none depends on
 * another.
 */
import { expect, test } from 'vitest'
import { createCompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import type { VoiceInfo } from '../../services/videoEditorRecords'
import { faceColours } from './faces'
import { useVoiceBlock } from './useVoiceBlock'
import { accentChips, passesFilter, voiceSummary } from './voiceFilter'
import { formatSpokenLength } from './voiceTexts'

// The cases sit around the change of format: 59,960 ms is still under a minute and keeps the short
// form, though its decimals round up to 60.0.
test.each([
  [15_000, '15.0s'],
  [59_960, '60.0s'],
  [60_000, '1m 0s'],
  [75_400, '1m 15s'],
  [119_600, '2m 0s'],
])('%i ms are spoken in %s', (ms, text) => expect(formatSpokenLength(ms)).toBe(text))

function voiceBlock() {
  const comp = createCompositionStore()
  comp.init([])
  const id = comp.addVoiceBlock(comp.ensureAudioTrack().id, 0)?.id ?? ''
  // Looks the clip up by id at each call, so the edits work on what the store holds now and not on
  // an earlier object.
  const clip = () => comp.clipById(id) as EditorClip
  return { comp, clip, edits: useVoiceBlock(() => comp, clip) }
}

test('lines go over to who stays, and somebody always stays', () => {
  const { edits } = voiceBlock()
  const { voice } = edits
  // The block begins with its narrator, so of six calls four add somebody and the last two meet
  // the limit of five.
  for (let count = 0; count < 6; count++) edits.addCharacter()
  expect(voice.value.cast.map(({ name }) => name)).toEqual([
    'Narrator',
    'Character 2',
    'Character 3',
    'Character 4',
    'Character 5',
  ])
  const [narrator, second] = voice.value.cast
  edits.addScriptLine()
  // Nobody was chosen for the line, so it falls to the first of the cast.
  expect(voice.value.script[0]?.characterId).toBe(narrator?.id)
  edits.removeCharacter(narrator?.id ?? '')
  expect(voice.value.script[0]?.characterId).toBe(second?.id)
  // Four are left at this point. Three removals succeed, and the last one finds no heir and
  // changes nothing.
  for (const { id } of [...voice.value.cast]) edits.removeCharacter(id)
  expect(voice.value.cast).toHaveLength(1)
})

test('the meter warns when the script is clearly longer than its block', () => {
  const { comp, clip, edits } = voiceBlock()
  edits.addScriptLine()
  edits.updateScriptLine(edits.voice.value.script[0]?.id ?? '', { text: 'word '.repeat(40) })
  // Forty words are estimated at 16,000 ms, which is 400 ms a word.
  expect([edits.estimateMs.value, edits.isOver.value]).toEqual([16_000, true])
  // Shorter than the estimate, yet within tolerance: 15,700 × 1.02 is 16,014, just above 16,000.
  comp.updateClip(clip().id, { durationMs: 15_700 })
  expect(edits.isOver.value).toBe(false)
})

test('a voice block belongs to the first footage that is seen with it', () => {
  const { comp, clip, edits } = voiceBlock()
  // Puts 2000 ms of footage on a video track of its own, so films may overlap in time.
  const film = (orgFileId: string, startMs: number) => {
    const track = comp.addTrack('video')
    const media = { orgFileId, srcUrl: 'x', mimeType: 'video/mp4', durationMs: 2000, label: orgFileId }
    return comp.addFileClip(track?.id ?? '', media, startMs)
  }
  comp.updateClip(clip().id, { startMs: 2000 })
  film('before', 0) // ends where the block begins
  expect(edits.linkedVideo.value).toBeNull()
  // Runs from 2500 to 4500 ms, past the block's start at 2000. An id that begins with "local:"
  // counts as footage as well.
  film('local:a', 2500)
  const later = film('b', 3000)
  expect(edits.linkedVideo.value?.orgFileId).toBe('local:a')
  // A link that is set outranks the film found by overlap.
  comp.setVoiceState(clip().id, { linkedClipId: later.id })
  expect(edits.linkedVideo.value?.orgFileId).toBe('b')
})

test('voices are found by name, accent and tone', () => {
  const voice = (name: string, gender: string, accent: string, tone: string[]): VoiceInfo => ({
    id: `x:${name}`,
    name,
    gender,
    accent,
    tone,
  })
  const voices = [
    voice('Eve', 'feminine', 'British', ['warm', 'deep']),
    voice('Tobin', 'masculine', 'Irish', []),
  ]
  const found = (search: string, gender: string | null = null) =>
    voices.filter(each => passesFilter(each, { search, gender, accent: null })).map(({ name }) => name)
  // Capitals and outer blanks don't matter, and the match comes from a tone, not from the name.
  expect(found(' WARM ')).toEqual(['Eve'])
  expect(found('  ')).toEqual(['Eve', 'Tobin'])
  expect(found('', 'masculine')).toEqual(['Tobin'])
  expect(voices.map(voiceSummary)).toEqual(['British · warm, deep', 'Irish'])
  // Eight accents arrive in reverse order; sorting and the limit of six leave a to f, without g
  // and h.
  expect(accentChips([...'hgfedcba'].map(accent => voice('V', '', accent, [])))).toEqual([...'abcdef'])
})

test('a face keeps its colour, and voices differ from characters', () => {
  // The exact strings pin the result for one id. Both kinds start from hue 97; the second hue lies
  // 40 further for a voice and 45 for a character, and the saturation is 70% against 68%.
  expect(faceColours('a', 'voice')).toBe('linear-gradient(135deg, hsl(97, 70%, 52%), hsl(137, 70%, 42%))')
  expect(faceColours('a', 'character')).toBe('linear-gradient(135deg, hsl(97, 68%, 52%), hsl(142, 68%, 42%))')
})
