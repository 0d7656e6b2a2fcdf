// @vitest-environment node
import { expect, test } from 'vitest'
import { compWith, layout, type ClipSketch } from '../model/testing/sampleComp'
import { startApiServer, type SeenRequest } from '../services/testing/apiServer'
import { useEditorSession } from '../services/project/useEditorSession'
import { registerEditorAgent } from '../workspace/activeEditor'
import { shelfOfLoaded } from '../workspace/mediaShelf'
import { agentEditor } from './testing/agentEditor'

/**
 * Keyed by method and shortened path, such as `GET files/f`; the value is sent as the body of the
 * answer.
 */
type Answers = Record<string, unknown>

const MEDIA = 'data:video/mp4,' // an address that needs no fetching

/**
 * A cloud that answers these paths below the workspace, and refuses all others with a sentence. What happens
 * `meanwhile` has happened when an answer arrives.
 */
async function withCloud(answers: Answers, clips: ClipSketch[] = [], meanwhile = () => {}) {
  // Tests compare with this sentence word for word, to see that the reason of the server reaches
  // the assistant unaltered.
  const refused = { error: 'This needs the maker’s cloud.' }
  const { apiBase, requests } = await startApiServer(({ method, path }) => {
    // Cuts the workspace, an optional `video-editor/` and the query:
    // `/organizations/org/video-editor/captions?x=1` with POST becomes `POST captions`. Two
    // requests that differ only in their query therefore get the same answer.
    const key = `${method} ${path.replace(/^\/organizations\/org\/(video-editor\/)?/, '').split('?')[0]}`
    // Runs for each request, also for one that is about to be refused, and before the answer is
    // chosen. An edit passed in here must bear being made more than once if a tool asks several
    // things.
    meanwhile()
    // Looked up when the request comes in, so a test can add or change an entry of `answers`
    // between two calls and the same server follows.
    return key in answers ? { body: answers[key] } : { status: 501, body: refused }
  })
  // The `org` here has to match the one in the pattern above; otherwise no key would be shortened
  // and everything would be refused.
  const editor = agentEditor(clips, {}, { connection: { apiBase, orgId: 'org' } })
  return { ...editor, requests, sent: () => requests.map(bodyOf) }
}

/**
 * A request without a body is passed through as it is, since there is nothing to parse. It still
 * takes its place in `sent()`, whose indexes count all requests.
 */
const bodyOf = ({ body }: SeenRequest) => body && JSON.parse(body)

/**
 * The display name becomes the label of the clip, which is why the layouts below speak of `f
 * take`.
 */
const file = (id: string, mimeType: string) => ({
  file: { id, displayName: `${id} take`, mimeType, streamPath: MEDIA, fileSize: 1 },
})

test('part of a long take is laid down in one call, and pushes nothing further than it must', async () => {
  const { comp, facts, says } = await withCloud(
    { 'GET files/f': file('f', 'video/mp4'), 'GET probe/f': { durationMs: 600_000 } },
    [
      { id: 'M1', startMs: 0, durationMs: 3000 },
      { id: 'M2', startMs: 3000, durationMs: 3000 },
    ],
  )
  // Two seconds are wanted from the third minute of a ten-minute file, at the point where M1 ends
  // and M2 begins.
  const part = { org_file_id: 'f', at_ms: 3000, source_start_ms: 120_000, duration_ms: 2000 }
  const { clip } = await facts('add_media_to_timeline', part)
  expect(clip).toMatchObject({ inMs: 120_000, durationMs: 2000 })
  // M2 moves by the 2000 ms of the part, from 3000 to 5000, and not by the length of the file. M1
  // ends where the part starts and stays.
  expect(layout(comp, 'M')).toEqual(['M1 0–3000', 'f take 3000–5000', 'M2 5000–8000'])
  // One undo must take back both the new clip and the shift of M2.
  comp.undo()
  expect(layout(comp, 'M')).toEqual(['M1 0–3000', 'M2 3000–6000'])

  // 590 000 + 20 000 would end at 610 000, but the file ends at 600 000. The clip is cut to the
  // remaining 10 000 ms and the answer says so. A start of exactly 600 000 leaves nothing, and is
  // refused.
  const late = { org_file_id: 'f', source_start_ms: 590_000, duration_ms: 20_000 }
  expect(await says('add_media_to_timeline', late)).toContain(
    'for 0:10.0 (from 9:50.0 into the source). Only 0:10.0 of "f take" remains after 9:50.0',
  )
  expect(await says('add_media_to_timeline', { ...late, source_start_ms: 600_000 })).toMatch(/past the end/)
  expect(await says('add_media_to_timeline', { org_file_id: 'no' })).toBe(
    'No file with id no in this workspace.',
  )
})

test('other footage comes to all clips of a file, and the answer counts them', async () => {
  const { comp, says, clip } = await withCloud(
    { 'GET files/new': file('new', 'video/mp4'), 'GET probe/new': { durationMs: 60_000 } },
    [
      { id: 'M1', startMs: 0, durationMs: 3000 },
      { id: 'M2', startMs: 3000, durationMs: 3000 },
    ],
  )
  const replacement = { clip_id: 'M1', org_file_id: 'new' }
  // M1 and M2 play different files, so at first no other clip is affected and the answer stops
  // after the first sentence.
  expect(await says('replace_clip_source', replacement)).toBe('"M1" now plays new take.')
  comp.undo()
  // The split makes two clips of one file. Replacing the source of one now changes the other too,
  // which is the 1 in the next answer.
  comp.splitAtPlayhead(1000, 'M1')
  expect(await says('replace_clip_source', replacement)).toBe(
    '"M1" now plays new take. So do 1 other clip(s) of the same file.',
  )
  // M2 has a file of its own and must keep it through both replacements.
  expect(clip('M2').orgFileId).toBe('file-M2')
})

test('what the cloud refuses, the assistant reads in its words', async () => {
  const { says, comp } = await withCloud({}, [{ id: 'A1', startMs: 0, durationMs: 3000 }])
  // Taken once, before all the calls, and compared after the last: a block or track left behind by
  // any of them would show.
  const before = comp.snapshotForSave()
  for (const [tool, args] of Object.entries({
    generate_captions: {},
    find_dead_air: {},
    list_voices: {},
    write_voiceover_script: { prompt: 'Hi' },
    clean_up_voice: { clip_id: 'A1' },
    describe_look: { clip_id: 'A1', prompt: 'warm' },
    list_templates: {},
    list_publish_destinations: {},
  }))
    expect(await says(tool, args), tool).toBe('This needs the maker’s cloud.')
  expect(comp.snapshotForSave()).toEqual(before)
})

test('speech becomes captions, a transcript, another language and a file', async () => {
  // Two lines, while the translation below has only one entry. The second line thus has no Spanish
  // text, and has to fall back to its own.
  const segments = [
    { startMs: 0, endMs: 1000, text: 'Hello there' },
    { startMs: 1000, endMs: 2000, text: 'friend' },
  ]
  const { comp, facts, says, sent } = await withCloud(
    {
      'POST captions': { segments, language: 'en' },
      'POST captions/translate': { translations: { es: ['Hola'] } },
    },
    [{ id: 'M1', startMs: 0, durationMs: 3000 }],
  )
  // An unknown look does not fail the call; the captions come in "Classic", and the answer names
  // the look that was really used.
  expect(await says('generate_captions', { look: 'bogus' })).toBe(
    'Added 2 caption line(s) in the "Classic" look.',
  )
  expect(await facts('get_transcript')).toMatchObject({ text: 'Hello there friend' })
  expect(await says('translate_captions', { languages: ['es', 'xx'] })).toContain('"xx" is not a language')
  await facts('translate_captions', { languages: ['es'] })
  // The last request is the one for Spanish alone. The code is sent along with the written name of
  // the language.
  expect(sent().at(-1).targetLanguages).toEqual([{ code: 'es', label: 'Spanish' }])
  expect(await says('set_caption_language', { language: 'es' })).toBe('Captions now show in Spanish.')
  // `Hola` comes from the translation and `friend` from the original, so a missing translation
  // leaves no empty line in the file.
  expect((await facts('export_captions', { format: 'txt' })).text).toBe('Hola\nfriend\n')
  // Captions are made anew here, and Spanish is chosen again without another translation being
  // asked for. The transcript follows the shown language, too.
  await facts('generate_captions')
  await facts('set_caption_language', { language: 'es' })
  expect((await facts('get_transcript')).text).toBe('Hola friend')
  expect(await says('export_captions', { format: 'ass' })).toContain('Try: srt, vtt, sbv, txt.')
  // However many steps the calls above made, undoing them all must leave no caption behind.
  while (comp.canUndo) comp.undo()
  expect(comp.getCaptionSegments()).toEqual([])
})

test.each<[tool: string, args: object]>([
  ['generate_captions', {}],
  ['find_dead_air', { apply: true }],
  ['add_voiceover', { voice_id: 'x:ara', lines: [{ text: 'Hi' }] }],
  ['generate_ai_clip', { kind: 'image', prompt: 'A cat' }],
  ['clean_up_voice', { clip_id: 'A1' }],
  ['add_media_to_timeline', { org_file_id: 'f' }],
])('what %s brings after its project was left changes no other one', async (tool, args) => {
  // One clip for picture and one for sound, both long enough to hold the words below, so that each
  // tool in the table finds something to work on.
  const clips = ['M1', 'A1'].map(id => ({ id, startMs: 0, durationMs: 9000 }))
  // Speech at 0–500 and 8000–8500 leaves a long pause between them. `find_dead_air` would have
  // something to cut, had the project stayed open.
  const words = [0, 8000].map(startMs => ({ text: 'Hi', startMs, endMs: startMs + 500 }))
  const made = { orgFileId: 'new', streamPath: MEDIA, mimeType: 'audio/mp4', durationMs: 2000 }
  const { comp, playback, says, open } = await withCloud(
    {
      'POST captions': { words, segments: words },
      'POST voiceover/generate': made,
      'POST ai-generate': made,
      'POST voice-cleanup': made,
      'GET files/f': file('f', 'image/png'),
    },
    clips,
    openAnother,
  )
  // The same arrangement under other ids: M1 and A1 become M2 and A2. An edit that went by track
  // or time instead of by project would find a place here, and the snapshot would show it.
  const next = compWith(clips.map(clip => ({ ...clip, id: clip.id.replace('1', '2') })))
  next.setShelf(shelfOfLoaded(next))
  // Has to be taken before the tool is called, as the other project is opened from this snapshot
  // while the request is under way.
  const other = next.snapshotForSave()
  /** In the same store, which is the worst case. */
  function openAnother() {
    // `comp` stays the same object and now holds the other composition. That is why the last line
    // compares `comp` itself with `other`.
    open(other.composition)
    registerEditorAgent({ comp, playback, stage: () => null })
  }
  expect(await says(tool, { ...args })).toContain('The project that this was for has been closed')
  expect(comp.snapshotForSave()).toEqual(other)
})

test('pauses are reported first and cut when asked', async () => {
  // The pause lasts from 1000 to 2000. Of its 1000 ms the tool cuts 800, so a little silence stays
  // between the words.
  const words = [
    { text: 'So', startMs: 0, endMs: 1000 },
    { text: 'there', startMs: 2000, endMs: 3000 },
  ]
  const { comp, says } = await withCloud(
    { 'POST captions': { words, analyzedStartMs: 0, analyzedEndMs: 3000 } },
    [{ id: 'M1', startMs: 0, durationMs: 3000 }],
  )
  expect(await says('find_dead_air')).toBe(
    'Found 1 cut(s) worth 0.8s. Call again with `apply: true` to remove them.',
  )
  // Without `apply` the call only reports: the length is still the full 3000.
  expect(comp.durationMs).toBe(3000)
  expect(await says('find_dead_air', { apply: true })).toContain(
    'Removed 1 cut(s) — the video is 0.8s shorter',
  )
  // The cut is one step, so one undo restores the whole length.
  comp.undo()
  expect(comp.durationMs).toBe(3000)
})

test.each([
  { tool: 'find_dead_air', edit: 'move', fits: false },
  { tool: 'find_dead_air', edit: 'speak', fits: false },
  { tool: 'find_dead_air', edit: 'append', fits: true },
  { tool: 'generate_captions', edit: 'move', fits: false },
  { tool: 'generate_captions', edit: 'speak', fits: true },
] as const)('$tool, and meanwhile: $edit', async ({ tool, edit, fits }) => {
  const words = [
    { text: 'So', startMs: 0, endMs: 1000 },
    { text: 'there', startMs: 2000, endMs: 3000 },
  ]
  // These use `comp` before its declaration, which works because they run only once a request
  // arrives, and by then it is set.
  const edits = {
    // The words were timed with M1 at 0. Once it has moved, neither cuts nor captions at those
    // times would fit the speech.
    move: () => comp.moveClip('M1', 700),
    // A1 lies at 1200–1700, inside the pause from 1000 to 2000. Unmuted, it is sound that the cut
    // would remove, so the pauses no longer hold; captions of the words already heard still do.
    speak: () => comp.updateClip('A1', { muted: false }),
    // A1 now starts at 3000, where the analysed stretch ends. Nothing within that stretch has
    // changed, so the cut is still made.
    append: () => comp.updateClip('A1', { muted: false, startMs: 3000 }),
  }
  const { comp, says } = await withCloud(
    { 'POST captions': { words, segments: words, analyzedStartMs: 0, analyzedEndMs: 3000 } },
    [
      { id: 'M1', startMs: 0, durationMs: 3000 },
      { id: 'A1', startMs: 1200, durationMs: 500, muted: true },
    ],
    () => edits[edit](),
  )
  const answer = await says(tool, { apply: true })
  if (fits) return expect(answer).toMatch(/^(Removed 1 cut|Added 2 caption)/)
  expect(answer).toContain(`Call \`${tool}\` again`)
  // This takes back the edit made meanwhile. M1 is at 0 again after one undo, so the refused tool
  // has put no step of its own on top.
  comp.undo()
  expect(layout(comp, 'M')).toEqual(['M1 0–3000'])
  expect(comp.captionState.hasCaptions).toBe(false)
})

test('a generated clip takes the place of its block; a failed one stays to be tried again', async () => {
  // Kept in a variable because the test changes the answer later, to let the same request fail.
  const answers: Answers = {
    'POST ai-generate': { orgFileId: 'g', streamPath: MEDIA, mimeType: 'video/mp4', durationMs: 5000 },
  }
  const { comp, facts, says, sent, call } = await withCloud(answers, [
    { id: 'M1', startMs: 0, durationMs: 3000 },
  ])
  const { clip } = await facts('generate_ai_clip', { kind: 'video', prompt: 'A dog runs' })
  // The new clip starts where M1 ends, at 3000, and has the file and length that the cloud gave,
  // no longer those of a waiting block.
  expect(clip).toMatchObject({ source: 'video/mp4', orgFileId: 'g', startMs: 3000, durationMs: 5000 })
  // The call named none of these three, so they are what a request gets when the assistant leaves
  // them out. The body is found by its `kind`, as other requests may come before it.
  expect(sent().find(body => body.kind)).toMatchObject({
    aspectRatio: '16:9',
    durationSeconds: 5,
    quality: 'standard',
  })

  // The footage ends at 8000, so no clip leads up to 20 000. The call is refused before a block is
  // made, and the track keeps its two clips.
  const gap = { kind: 'video', prompt: 'On', at_ms: 20_000, continue_from: 'previous' }
  expect(await says('generate_ai_clip', gap)).toContain('Nothing to continue from')
  expect(comp.clipsOf('M')).toHaveLength(2)
  // An answer that arrives well but carries no file counts as a failure as well.
  answers['POST ai-generate'] = { reason: 'none' }
  expect(await call('generate_ai_clip', { kind: 'image', prompt: 'A cat' })).toMatchObject({ ok: false })
  // Unlike the refusal above, this request was really made, so its block stays as the last clip
  // and is marked with the error.
  expect(comp.clipsOf('M').at(-1)?.ai?.status).toBe('error')
})

test('where nothing can be generated, no block is left on the timeline', async () => {
  const obstacle = 'Generating pictures and videos needs Tovu Cloud.'
  // `POST ai-generate` is not answered here and would be refused in other words. Reading
  // `obstacle` shows that the tool takes its reason from the list of missing services.
  const { comp, says } = await withCloud({
    'GET missing-services': { 'POST /video-editor/ai-generate': obstacle },
  })
  expect(await says('generate_ai_clip', { kind: 'video', prompt: 'A dog runs' })).toBe(obstacle)
  expect(comp.composition.clips).toEqual([])
})

test('a narration is one step, and leaves nothing when it fails', async () => {
  const answers: Answers = {}
  const { comp, says } = await withCloud(answers)
  const narration = { voice_id: 'x:ara', lines: [{ text: 'Hi' }] }
  expect(await says('add_voiceover', narration)).toBe('This needs the maker’s cloud.')
  // No clip is left, and no undo step either: a step that undoes nothing visible would puzzle
  // whoever presses undo.
  expect([comp.composition.clips, comp.canUndo]).toEqual([[], false])
  answers['POST voiceover/generate'] = { orgFileId: 'v', streamPath: MEDIA, durationMs: 2000 }
  expect(await says('add_voiceover', { ...narration, label: 'Intro' })).toContain('placed at 0:00.0')
  expect(comp.composition.clips).toMatchObject([{ label: 'Intro', orgFileId: 'v', durationMs: 2000 }])
  // One undo empties the timeline again, however much had to be added to make room for the
  // narration.
  comp.undo()
  expect(comp.composition.clips).toEqual([])
})

test('a narration is spoken by the chosen voice; a film is not cleaned in place of its sound', async () => {
  const { facts, says, sent, clip } = await withCloud(
    {
      'POST voiceover/generate': {
        orgFileId: 'v',
        streamPath: MEDIA,
        durationMs: 2000,
        lines: [],
        mock: true,
      },
      'POST voice-cleanup': {
        orgFileId: 'clean',
        streamPath: MEDIA,
        strength: 'light',
        noiseFloorBeforeDb: -48.4,
        noiseFloorAfterDb: -71.9,
      },
    },
    [
      { id: 'M1', startMs: 0, durationMs: 3000 },
      { id: 'A1', startMs: 5000, durationMs: 3000 },
    ],
  )
  // The second line is empty, and the answer counts lines from one. The check comes before any
  // request, so no speech is made for the good line alone.
  const lines = [{ text: 'Hi' }, { text: '' }]
  expect(await says('add_voiceover', { voice_id: 'x:ara', lines })).toBe('Line 2 has no text.')
  expect(sent()).toEqual([])
  // `mock: true` in the answer has to be passed on, or the assistant would present a placeholder
  // as real narration.
  expect(await says('add_voiceover', { voice_id: 'x:ara', lines: lines.slice(0, 1) })).toBe(
    'Narration recorded (0:02.0) and placed at 0:00.0. NOTE: the server returned a placeholder, not real speech.',
  )
  // The voice id is split at the colon: `x:ara` gives the provider `x`. No mode was asked for, and
  // `neutral` is sent.
  expect(sent()[0].cast).toMatchObject([{ provider: 'x', mode: 'neutral' }])

  // M1 holds picture and sound together, and the cleaned file would replace both. The tool asks
  // for the sound to be detached first.
  expect(await says('clean_up_voice', { clip_id: 'M1' })).toContain('Call `detach_audio` first')
  await facts('clean_up_voice', { clip_id: 'A1', strength: 'light' })
  // The clip remembers the file it had as well as the cleaned one, so the first recording can
  // still be found.
  expect(clip('A1').voiceCleanup).toMatchObject({ originalOrgFileId: 'file-A1', cleanedOrgFileId: 'clean' })
})

test('music is found, laid under the picture and credited', async () => {
  const tune = { trackId: 't', name: 'Tune', durationSeconds: 60, moods: ['calm'], attribution: 'By Ann' }
  const { says, clip, facts } = await withCloud({
    'GET content/music-tracks': { tracks: [{ ...tune, streamUrl: MEDIA }], nextCursor: null },
    'GET content/music-providers': [{ key: 'a', label: 'A' }],
    'GET content/music-tracks/t': { ...tune, streamUrl: MEDIA },
  })
  expect(await says('list_music')).toBe(
    '1 track(s). Moods: calm. 1 of these require a credit — see `attribution`.',
  )
  // The tune lasts 60 s. From 50 s on, only 10 of the 20 s asked for are left, and the volume of 3
  // is brought down to 2, told as 200%.
  const part = { track_id: 't', source_start_ms: 50_000, duration_ms: 20_000, volume: 3 }
  expect(await says('add_music', part)).toMatch(
    /^Added "Tune" at 0:00\.0 for 0:10\.0, at 200% volume\. .*By Ann .*only has 0:10\.0 left after 0:50\.0/,
  )
  // The music that was added is selected afterwards, which is how the test learns the id of the
  // new clip.
  const { selection } = await facts('describe_project')
  expect(clip((selection as string[])[0] ?? '')).toMatchObject({ orgFileId: 'music:t', inMs: 50_000 })
})

test('a voice lies over the music, and pushes it nowhere', async () => {
  const { comp, facts } = await withCloud(
    { 'POST voiceover/generate': { orgFileId: 'v', streamPath: MEDIA, durationMs: 2000 } },
    [{ id: 'A1', startMs: 0, durationMs: 9000 }],
  )
  const narration = { voice_id: 'x:ara', lines: [{ text: 'Hi' }] }
  const { clip } = await facts('add_voiceover', narration)
  // No place was given, so the voice starts at 0 although A1 fills 0–9000. Track A is unchanged,
  // which means that the voice lies on another track.
  expect(clip).toMatchObject({ startMs: 0, durationMs: 2000 })
  expect(layout(comp, 'A')).toEqual(['A1 0–9000'])
  // With a track named, the voice goes there; at 9000 it just touches the end of A1 and moves
  // nothing.
  await facts('add_voiceover', { ...narration, track_id: 'A', at_ms: 9000 })
  expect(layout(comp, 'A')).toEqual(['A1 0–9000', 'Narration 9000–11000'])
})

test('nothing is deleted or published without a yes, and a failure is told as one', async () => {
  const results = [{ socialAccountId: 's', displayName: 'Channel', ok: false, error: 'Token expired' }]
  const { says, requests } = await withCloud({
    'GET video-projects/p/delete-impact': { files: 3 },
    'POST export/publish': results,
  })
  // The text `yes` is not the value `true`. The tool only asks what a deletion would affect, which
  // is the single GET counted below.
  expect(await says('delete_project', { file_id: 'p', confirm: 'yes' })).toContain('Nothing was deleted.')
  const post = { org_file_id: 'f', social_account_id: 's' }
  expect(await says('publish_video', { ...post, confirm: false })).toContain('Refusing to publish')
  expect(requests.map(({ method }) => method)).toEqual(['GET'])
  // The request itself succeeds, but its one result has `ok: false`. Success is judged by the
  // results for each channel, not by the answer having arrived.
  expect(await says('publish_video', { ...post, confirm: true })).toBe(
    'Nothing was published. Channel was not posted to: Token expired',
  )
  // Confirmed this time, so the request goes out; the server has no answer for it and refuses.
  expect(await says('delete_project', { file_id: 'p', confirm: true })).toContain(
    'The server refused the delete',
  )
})

test('a project stays private when the server did not make it public', async () => {
  const { says } = await withCloud({})
  const session = useEditorSession()
  expect(await says('set_project_visibility', { visibility: 'public' })).toContain('Save this project first')
  // Makes the project count as saved, so that the call gets past the first check and reaches the
  // server.
  session.project.value.fileId.value = 'p'
  expect(await says('set_project_visibility', { visibility: 'public' })).toContain(
    'The project stays as it was',
  )
  // The shown visibility must not run ahead of the server: after the refusal it is still the old
  // one.
  expect(session.visibility.value).toBe('org_only')
  // The session is shared with the tests that follow, and they expect an unsaved project.
  session.project.value.fileId.value = null
})

test('a project whose last edits the cloud refuses is neither called saved nor copied without them', async () => {
  const { says, requests } = await withCloud({}, [{ id: 'M1', startMs: 0, durationMs: 3000 }])
  const { project } = useEditorSession()
  project.value.fileId.value = 'p'
  expect(await says('save_project')).toContain('The save failed — This needs the maker’s cloud')
  // The copy would be made from what the cloud holds, without the last edits. So the failed save
  // ends the call, and no POST is sent.
  expect(await says('duplicate_project')).toContain('Nothing was copied')
  expect(requests.map(({ method }) => method)).not.toContain('POST')
  project.value.fileId.value = null
})

test('a template replaces the timeline, and its holes take only what is long enough', async () => {
  // A hole of 5000 ms in the footage track. Its length on the timeline is the least that a video
  // must offer to fill it.
  const hole = {
    id: 'M1',
    trackId: 'M',
    sourceType: 'file',
    label: 'Hole',
    startMs: 0,
    durationMs: 5000,
    inMs: 0,
    slot: { key: 'a', kind: 'media', label: 'Opening' },
  }
  const tracks = [{ id: 'M', kind: 'video', label: 'Video', isMain: true }]
  const { says, facts } = await withCloud(
    {
      'POST templates/t/use': {
        composition: { width: 1080, height: 1920, tracks, clips: [hole] },
        media: [],
      },
      'POST video-projects/p/fork': { fileId: 'kept' },
      'GET files/short': file('short', 'video/mp4'),
      'GET probe/short': { durationMs: 3000 },
      'GET files/photo': file('photo', 'image/png'),
    },
    [{ id: 'M9', startMs: 0, durationMs: 100 }],
  )
  // An unsaved project is refused, as applying a template replaces its timeline. With a file id,
  // the fork answered above can be made first.
  expect(await says('apply_template', { template_id: 't' })).toContain('Save this project first')
  useEditorSession().project.value.fileId.value = 'p'
  expect(await facts('apply_template', { template_id: 't' })).toMatchObject({
    openSlots: [{ clipId: 'M1', label: 'Opening', needsAtLeastMs: 5000 }],
  })
  useEditorSession().project.value.fileId.value = null
  // The video has 3000 ms for a hole of 5000, and is refused with the length that is needed.
  expect(await says('fill_slot', { clip_id: 'M1', org_file_id: 'short' })).toBe(
    '“Opening” needs a clip at least 5.0s long.',
  )
  // A picture has no length of its own, so it fits any hole; no probe is answered for it. It was
  // the only hole, hence the second sentence.
  expect(await says('fill_slot', { clip_id: 'M1', org_file_id: 'photo' })).toBe(
    'Filled "Opening". Every hole is filled.',
  )
})
