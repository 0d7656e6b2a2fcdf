/*
 * Runs the assistant's editing tools against sample timelines and checks both the sentence that
 * comes back and what became of the project. `says` yields the sentence, also when a tool refuses,
 * `facts` yields the data of the answer, and `comp` and `clip` read the store behind them. Each
 * test builds its own editor, so edits and history don't carry over. The map of picture shapes is
 * shared by the whole module, and a test that needs it empty has to clear it.
 */
import { expect, test, vi } from 'vitest'
import type { CompositionStore } from '../model/store'
import { pictureAspects } from '../model/pictureAspects'
import { linkedPair, layout, type ClipSketch } from '../model/testing/sampleComp'
import { captionLookByKey } from '../model/text/captionLooks'
import { VideoEditorApi } from '../services/videoEditorApi'
import { agentEditor } from './testing/agentEditor'

// Gives all pictures a shape of 4:3 without loading anything. Vitest hoists this call above the
// imports, so `pictureAspects` may be touched inside the function, which runs later, but not while
// the factory itself runs.
vi.mock(import('../render/capture/pictureAspect'), () => ({
  pictureAspect({ srcUrl = '' }) {
    // Recorded as well as returned, so that code reading the map finds the same shape.
    pictureAspects.set(srcUrl, 4 / 3)
    return Promise.resolve(4 / 3)
  },
}))

const SHAPE = { kind: 'rect', fill: '#FFFFFF', strokeColor: null, strokeWidthPct: 0, radiusPct: 0 } as const

/** A film with its sound, a second shot, an overlay, a title, a shape and music. */
const CLIPS: ClipSketch[] = [
  ...linkedPair('Film', 0, 4000),
  { id: 'M2', startMs: 4000, durationMs: 3000 },
  { id: 'V1', startMs: 1000, durationMs: 2000 },
  {
    id: 'VS',
    startMs: 5000,
    durationMs: 1000,
    sourceType: 'shape',
    shape: { ...SHAPE, widthPct: 50, heightPct: 5 },
  },
  { id: 'T1', startMs: 0, durationMs: 3000 },
  { id: 'B1', startMs: 0, durationMs: 7000 },
]

// Times are on the timeline, not within the clip, and are worded in tenths: 4050 reads 0:04.1. The
// overlapping ranges 1000–2000 and 1500–3000 cover 2000 ms together, so 7000 becomes 5000, though
// both are counted. The ramp holds 2× for the first 0.2 and 0.5× for the last 0.2 and averages
// 1.25× between, so its mean is 0.4 + 0.75 + 0.1 = 1.25 and 3000 ms become 2400. Values out of
// range are drawn in and the sentence tells the result: a fade-out of 9000 stops at the clip's
// 3000, and 200 fps at 120.
test.each<[tool: string, args: Record<string, unknown>, summary: string]>([
  // ---- Arranging ----
  ['move_clip', { clip_id: 'M2', to_ms: 9000 }, '"M2" now starts at 0:09.0.'],
  ['trim_clip', { clip_id: 'M2', duration_ms: 50, delta_ms: 9 }, '"M2" is now 0:00.1 long, at 0:04.0.'],
  ['trim_clip', { clip_id: 'M2' }, '`delta_ms` is required and must be a number.'],
  [
    'split_clip',
    { at_ms: 4000 },
    'Split 1 clip(s) at 0:04.0; the right-hand piece of "B1" is <id>.', // clips that end or begin there are whole
  ],
  [
    'split_clip',
    { at_ms: 4050, clip_id: 'M2' },
    '0:04.1 is not inside "M2" (0:04.0–0:07.0), or the cut would leave a piece too short to keep.',
  ],
  ['split_clip', { at_ms: 9000 }, 'Nothing to split at 0:09.0 — no clip spans that moment.'],
  ['remove_clip', { clip_id: 'MFilm' }, 'Removed "MFilm" and its audio.'],
  ['close_gaps', {}, 'The main track already had no gaps.'],
  ['add_track', { kind: 'text', label: 'Names' }, 'Added the text track "Names".'],
  ['set_track', { track_id: 'A', disabled: true }, '"Audio" is off.'],
  ['set_track', { track_id: 'M', remove: true }, 'The main video track cannot be removed.'],
  ['remove_track', { track_id: 'V' }, 'Removed "Video 2" and the 2 clip(s) on it.'],
  [
    'remove_ranges',
    { ranges: [{ start_ms: 1000, end_ms: 2000 }, { start_ms: 5 }] },
    'Range 2 needs `start_ms` and `end_ms`.',
  ],
  [
    'remove_ranges',
    {
      ranges: [
        { start_ms: 1000, end_ms: 2000 },
        { start_ms: 1500, end_ms: 3000 },
      ],
    },
    'Removed 2 stretch(es) — the video is 0:02.0 shorter, now 0:05.0.',
  ],
  ['detach_audio', { clip_id: 'M2' }, '"M2"’s sound is now its own clip on the audio layer.'],
  ['detach_audio', { clip_id: 'MFilm' }, '"MFilm" and its sound now move independently.'],
  ['detach_audio', { clip_id: 'T1' }, '"T1" is not linked to anything.'],
  ['undo', {}, 'There is nothing to undo.'],
  // ---- Playing ----
  ['set_clip_properties', { clip_id: 'M2', label: '' }, 'Updated "M2".'],
  [
    'set_clip_fade',
    { clip_id: 'M2', fade_in_ms: 10, fade_out_ms: 9000 },
    'Fades on "M2": in 0ms, out 3000ms.',
  ],
  ['reverse_clip', { clip_id: 'T1' }, 'A title has no footage to reverse.'],
  [
    'set_clip_speed_curve',
    {
      clip_id: 'M2',
      points: [
        { at_pct: 0.2, speed: 2 },
        { at_pct: 0.8, speed: 0.5 },
      ],
    },
    '"M2" now ramps 2× → 0.5× and runs 0:02.4.',
  ],
  ['set_clip_speed_curve', { clip_id: 'M2' }, 'Give a `preset`, a set of `points`, or `clear: true`.'],
  [
    'set_transition',
    { clip_id: 'MFilm', type: 'fade-black', duration_ms: 50 },
    'Dip to black transition (200ms) after "MFilm".',
  ],
  ['set_transition', { clip_id: 'MFilm', type: null }, 'Removed the transition after "MFilm".'],
  // ---- Looks ----
  ['set_clip_effects', { clip_id: 'M2', effects: [] }, 'Cleared the effects on "M2".'],
  [
    'set_clip_effects',
    { clip_id: 'M2', effects: ['grain', 'blur', 'glow', 'vignette', 'nonsense'].map(type => ({ type })) },
    '"M2" now has grain + blur + glow + vignette.',
  ],
  [
    'set_clip_color',
    { clip_id: 'M2', preset: 'warm' },
    'Graded "M2" with the warm look. Look at a frame to check it.',
  ],
  [
    'set_clip_eq',
    { clip_id: 'M2', bands: [{ hz: 100 }] },
    'No EQ band at 100 Hz. Bands: 60, 150, 400, 1000, 2400, 6000, 12000.',
  ],
  [
    'set_clip_eq',
    { clip_id: 'M2', bands: [{ gain_db: 3 }] },
    'Each band needs `hz`, one of: 60, 150, 400, 1000, 2400, 6000, 12000.',
  ],
  ['set_clip_eq', { clip_id: 'M2', preset: 'voice' }, 'Shaped the sound on "M2" (voice).'],
  // ---- Titles and shapes ----
  ['add_text', { content: 'Two', at_ms: 1000 }, 'Added text "Two" at 0:01.0.'],
  [
    'add_text',
    { content: 'Two', preset: 'heading', font: 'comic' },
    'Added text "Two" at 0:00.0. "heading" is not a preset here: title was taken. "comic" is not a typeface here: inter was taken.',
  ],
  ['update_text', { clip_id: 'M2' }, 'Clip M2 is not a text clip.'],
  [
    'update_text',
    { clip_id: 'T1', gradient: { type: 'linear', stops: [{}] } },
    'A gradient needs a type and at least two stops.',
  ],
  [
    'update_text',
    { clip_id: 'T1', gradient: { type: 'linear', stops: [{ offset: 0 }, { offset: 1 }] } },
    'Each stop of a gradient needs a `color`.',
  ],
  ['add_shape', { kind: 'glass', at_ms: 0 }, 'Added a glass at 0:00.0.'],
  [
    'add_shape',
    { kind: 'square', at_ms: 0 },
    'Added a rect at 0:00.0. "square" is not a shape here: rect was taken.',
  ],
  ['update_shape', { clip_id: 'VS', kind: 'circle', width_pct: 9 }, 'Updated the circle: kind, width_pct.'],
  ['update_shape', { clip_id: 'VS' }, 'Give at least one property to change.'],
  // ---- Effects ----
  [
    'add_effect',
    { clip_id: 'M2', effect: 'tr-fade' },
    '"Cross fade" is a transition — use `set_transition` between two clips.',
  ],
  ['add_effect', { clip_id: 'M2', effect: 'fade', at_ms: 4500 }, 'Fade on "M2" from 0:04.5 for 0.60s.'],
  ['remove_effect', { clip_id: 'M2' }, '"M2" has no effects.'],
  ['set_clip_fx', { clip_id: 'T1' }, 'Give `in`, `out`, or both.'],
  ['search_effects', { query: 'qqqq' }, 'Nothing matched.'],
  // ---- Placing and moving ----
  [
    'set_clip_transform',
    { clip_id: 'M2', scale: 0.5, rotate_deg: 15 },
    'Repositioned "M2", but the main track has to fill the frame, so scale is 1, not 0.5 and rotation was dropped. Call `move_clip_to_layer` first if it should float over the video instead.',
  ],
  [
    'set_clip_transform',
    { clip_id: 'V1', x_pct: 150 },
    'Repositioned "V1" as far as an overlay can go: x is 130%.',
  ],
  ['set_clip_transform', { clip_id: 'T1', scale: 1.5 }, 'Moved "T1" on the frame.'],
  [
    'apply_motion_preset',
    { clip_id: 'B1', preset: 'sway' },
    '"B1" cannot take motion — text and audio clips have no picture to move.',
  ],
  ['set_clip_frame', { clip_id: 'V1', border_width: 4 }, 'Framed "V1" as a rounded.'],
  [
    'set_animated_property',
    { clip_id: 'V1', at_ms: 3001, scale: 1 },
    '0:03.0 is outside "V1" (0:01.0–0:03.0).',
  ],
  [
    'set_animated_property',
    { clip_id: 'V1', at_ms: 3000, effects: { outer_glow: { opacity: 1 } } },
    'Set effects on "V1" at 0:03.0.',
  ],
  [
    'set_animated_property',
    { clip_id: 'VS', at_ms: 5500, font_size_pct: 9 },
    '"VS" is not a title — font size can only be animated on text.',
  ],
  ['list_keyframes', { clip_id: 'V1' }, '"V1" has no keyframes — it holds still.'],
  ['remove_keyframe', { clip_id: 'V1', at_ms: 0 }, '"V1" has no keyframes to remove.'],
  // ---- Canvas and captions ----
  ['set_canvas', { width: 500 }, 'Canvas is now 1920×1080 at 30fps.'],
  ['set_canvas', { aspect: '4:5', fps: 200 }, 'Canvas is now 1080×1350 at 120fps.'],
  [
    'set_canvas',
    { width: -5, height: 5 },
    '`width` and `height` must be whole numbers of pixels between 16 and 8192.',
  ],
  [
    'set_caption_style',
    { look: 'beast' },
    'There are no captions on this timeline yet — run `generate_captions` first.',
  ],
  ['set_caption_language', { language: 'es' }, 'This project has no captions at all yet.'],
])('%s %j says "%s"', async (tool, args, summary) => {
  // A new editor for each row keeps the rows independent; the `undo` row relies on a history that
  // is still empty.
  const { says } = agentEditor(CLIPS)
  // Ids of new clips are generated, so the first one in the sentence is masked before comparing. A
  // row whose sentence named two of them would need more than this.
  expect((await says(tool, args)).replace(/clip-\w+-\d+/, '<id>')).toBe(summary)
})

test('a picture-in-picture grows between two moments and is corrected', async () => {
  const { facts, says, clip } = agentEditor(CLIPS)
  // V1 runs from 1000 to 3000, so this moment is 0 ms into the clip.
  await facts('set_animated_property', { clip_id: 'V1', at_ms: 1000, scale: 0.2 })
  await facts('set_animated_property', { clip_id: 'V1', at_ms: 2000, scale: 0.8, easing: 'ease-in' })
  // The very end of the clip still counts as inside it. An opacity of 0 is kept as 0.05.
  await facts('set_animated_property', { clip_id: 'V1', at_ms: 3000, opacity: 0 })
  const rows = (await facts('list_keyframes', { clip_id: 'V1' })).keyframes
  expect(rows).toMatchObject([
    { atMs: 1000, intoClipMs: 0, scale: 0.2 },
    { atMs: 2000, scale: 0.8, easing: 'ease-in' },
    { atMs: 3000, opacity: 0.05 },
  ])
  // The keyframe at 3000 is in the way, so this one stops short of 2990; in tenths that still
  // reads 0:03.0.
  expect(await says('move_keyframe', { clip_id: 'V1', at_ms: 2000, to_ms: 2990 })).toBe(
    'Moved the keyframe as far as 0:03.0 — a neighbouring keyframe stopped it going further.',
  )
  // A moment between keyframes is refused instead of taking the nearest one.
  expect(await says('remove_keyframe', { clip_id: 'V1', at_ms: 2500 })).toContain('No keyframe at 0:02.5')
  await facts('clear_motion', { clip_id: 'V1' })
  // Clearing takes the list itself away, not just its entries.
  expect(clip('V1').keyframes).toBeUndefined()
})

test('camera movement leaves no bars beside a picture of another shape than the canvas', async () => {
  const { comp, facts, clip } = agentEditor(CLIPS)
  await facts('apply_motion_preset', { clip_id: 'M2', preset: 'ken-burns' })
  const scales = clip('M2').keyframes?.map(({ scale = 1 }) => scale) ?? []
  // The canvas is 16:9 and the picture 4:3. Fitted whole it fills 3/4 of the width, so it takes a
  // scale of 4/3 to reach both sides, and no keyframe may fall below that.
  expect(Math.min(...scales)).toBeGreaterThanOrEqual(4 / 3)
  // The preset sets several keyframes but has to be a single step of the history.
  comp.undo()
  expect(clip('M2').keyframes).toBeUndefined()
})

test('shadows keep what is not named, and null takes one away', async () => {
  const { facts, clip } = agentEditor(CLIPS)
  await facts('update_text', { clip_id: 'T1', effects: { drop_shadow: { opacity: 0.9 }, outer_glow: {} } })
  // Names just the x offset of the shadow, so the opacity of 0.9 from the call before has to
  // survive. Null removes the glow, where the empty object above had switched it on with its
  // defaults.
  await facts('update_text', { clip_id: 'T1', effects: { drop_shadow: { x_pct: 2 }, outer_glow: null } })
  // Neither call gave the colour, y offset or blur; these are the defaults filled in by the first.
  expect(clip('T1').text?.effects).toEqual({
    dropShadow: { color: '#000000', opacity: 0.9, xPct: 2, yPct: 0.6, blurPct: 1.2 },
    outerGlow: null,
  })
})

test('a title that names no layer goes where it is seen', async () => {
  const { comp, facts, clip } = agentEditor(CLIPS)
  // With the layer of T1 switched off, a title put there would not show. The empty `track_id`
  // below stands for no layer named, so the tool has to choose another one by itself.
  comp.toggleTrackDisabled('T')
  await facts('add_text', { content: 'Two', at_ms: 4000, track_id: '' })
  const title = comp.composition.clips.find(({ label }) => label === 'Two')
  expect(title?.trackId).not.toBe(clip('T1').trackId)
})

test('steps of the history are gone through one by one', async () => {
  const { comp, facts, says } = agentEditor(CLIPS)
  const before = layout(comp, 'M')
  await facts('trim_clip', { clip_id: 'M2', delta_ms: -500 })
  await facts('remove_clip', { clip_id: 'MFilm' })
  const after = layout(comp, 'M')
  // Asking for more steps than there are undoes what there is and reports the real number.
  expect(await says('undo', { steps: 9 })).toBe('Undid 2 change(s).')
  expect(layout(comp, 'M')).toEqual(before)
  expect(await says('redo', { steps: 2 })).toBe('Redid 2 change(s).')
  expect(layout(comp, 'M')).toEqual(after)
  // Without `steps` it is a single one: the removal, which was made last, comes back while the
  // trim stays.
  expect(await says('undo')).toBe('Undid 1 change(s).')
  expect(comp.clipById('MFilm')).not.toBeNull()
})

// The other clips close up around the one that moves. With M1 taken out, M2 lies at 0–3000 and M3
// at 3000–11000, so 3000 is the seam between them and M1 lands there. A time past the end, such as
// 90000, puts the clip last. V1 comes from another track, so its 1000 ms lengthen the row from
// 13000 to 14000.
test.each([
  { clip_id: 'M3', to_ms: 0, order: ['M3 0–8000', 'M1 8000–10000', 'M2 10000–13000'] },
  { clip_id: 'M3', to_ms: 2000, order: ['M1 0–2000', 'M3 2000–10000', 'M2 10000–13000'] },
  { clip_id: 'M1', to_ms: 3000, order: ['M2 0–3000', 'M1 3000–5000', 'M3 5000–13000'] },
  { clip_id: 'M1', to_ms: 90_000, order: ['M2 0–3000', 'M3 3000–11000', 'M1 11000–13000'] },
  { clip_id: 'V1', to_ms: 0, order: ['V1 0–1000', 'M1 1000–3000', 'M2 3000–6000', 'M3 6000–14000'] },
  { clip_id: 'V1', to_ms: 5000, order: ['M1 0–2000', 'M2 2000–5000', 'V1 5000–6000', 'M3 6000–14000'] },
])('with the magnet, $clip_id goes between the others to $to_ms ms', async ({ order, ...args }) => {
  const clips = [
    { id: 'M1', startMs: 0, durationMs: 2000 },
    { id: 'M2', startMs: 2000, durationMs: 3000 },
    { id: 'M3', startMs: 5000, durationMs: 8000 },
    { id: 'V1', startMs: 9000, durationMs: 1000 },
  ]
  const { comp, facts } = agentEditor(clips, { snapMode: true })
  // Taken before the move, because one undo must bring back the order, the times and the track
  // together.
  const before = comp.snapshotForSave()
  // `order` was split off above, so the tool receives just its own arguments.
  await facts('move_clip', { ...args, to_track_id: 'M' })
  expect(layout(comp, 'M')).toEqual(order)
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
})

test.each([
  ['move_clip_to_layer', {}],
  ['move_clip', { to_ms: 20_000, to_track_id: 'V' }],
])('%s keeps the size of a clip that the stage has not shown', async (tool, args) => {
  // Earlier tests may have filled the shared map through the mock. Emptied, it makes the tool find
  // out the shape for itself before it sets a size.
  pictureAspects.clear()
  const { clip, facts } = agentEditor(CLIPS)
  await facts(tool, { clip_id: 'M2', ...args })
  // At the full height of 1080 a 4:3 picture is 1440 wide, which is 3/4 of 1920.
  expect(clip('M2').transform?.scale).toBeCloseTo(3 / 4) // as high as the frame
})

test('translating keeps the movement of the words, and what was corrected while it took', async () => {
  const { comp, facts } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 3000 }])
  const words = ['Hello', 'there'].map((text, i) => ({ text, startMs: 500 * i, endMs: 500 * i + 400 }))
  comp.setCaptionLanguages({ en: [{ startMs: 0, endMs: 1000, text: 'Hello there', words }] }, 'en')
  comp.setCaptionStyle(captionLookByKey('karaoke'))
  const caption = () => comp.composition.clips.find(({ isCaption }) => isCaption)
  vi.spyOn(VideoEditorApi, 'translateCaptions').mockImplementation(() => {
    comp.updateText(caption()?.id ?? '', { content: 'Hello here' })
    return Promise.resolve({ data: { translations: { es: ['Hola'] } }, status: 200, error: null })
  })
  await facts('translate_captions', { languages: ['es'] })
  // The two empty objects match any two entries, so this checks that both words still have their
  // timing record, not what is in it.
  expect(caption()?.text).toMatchObject({ content: 'Hello here', captionAnim: { words: [{}, {}] } })
})

// Both edits hit the second line while the answer is on its way. When it was moved, its
// translation has to follow it to 5000. When it was removed, two translations come back for the
// one line that is left, and the tool adds none of them.
test.each([
  { what: 'moved', isAdded: true, edit: (comp: CompositionStore, id: string) => comp.moveClip(id, 5000) },
  { what: 'removed', isAdded: false, edit: (comp: CompositionStore, id: string) => comp.removeClip(id) },
])('lines $what while they are translated', async ({ isAdded, edit }) => {
  const { comp, says } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 9000 }])
  const lines = ['One', 'Two'].map((text, i) => ({ text, startMs: 1000 * i, endMs: 1000 * i + 900 }))
  comp.setCaptionLanguages({ en: lines }, 'en')
  vi.spyOn(VideoEditorApi, 'translateCaptions').mockImplementation(() => {
    // Finds the line by its start, as the ids of captions are generated; 1000 is where "Two"
    // begins.
    edit(
      comp,
      comp.composition.clips.find(({ isCaption, startMs }) => isCaption && startMs === 1000)?.id ?? '',
    )
    return Promise.resolve({ data: { translations: { es: ['Uno', 'Dos'] } }, status: 200, error: null })
  })
  expect(await says('translate_captions', { languages: ['es'] })).toContain(
    isAdded ? 'Added captions in Spanish' : 'Nothing was added',
  )
  // Read from the store after the tool is done, so it shows what was really added; a language
  // without captions has no entry.
  const { es } = comp.captionSegmentsByLang()
  expect(es?.map(({ text, startMs }) => [text, startMs])).toEqual(
    isAdded
      ? [
          ['Uno', 0],
          ['Dos', 5000],
        ]
      : undefined,
  )
})

test.each([
  ['set_canvas', { aspect: '9:16', fps: 60, also_build_for: ['1:1'] }],
  ['animate_set_html', { html: '<b>Hi</b>' }],
  ['animate_set_html', { html: '<b>Hi</b>', duration_ms: 9000 }],
])('one undo takes back all of %s %j', async (tool, args) => {
  const { comp, facts } = agentEditor(CLIPS, {}, { capabilities: { animate: true } })
  // The block is created before the snapshot, so its own step in the history stays out of the
  // comparison. The rows then change several things at once, such as the page and its length, and
  // a single undo has to cover them all.
  const { clipId: clip_id } = await facts('animate_create')
  const before = comp.snapshotForSave()
  await facts(tool, { clip_id, ...args })
  const after = comp.snapshotForSave()
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
  comp.redo()
  // For `set_canvas` this tells the redone state from the undone one, since the row asks for 60
  // fps and the canvas starts at 30.
  expect(comp.snapshotForSave()).toMatchObject({ composition: { fps: after.composition.fps } })
})

test('while the magnet is on, what the assistant removes or trims leaves no gap', async () => {
  const { comp, facts } = agentEditor(CLIPS, { snapMode: true })
  await facts('trim_clip', { clip_id: 'MFilm', delta_ms: -1000 })
  // The film loses 1000 of its 4000 ms, and M2 moves up from 4000 to 3000 to close the space.
  expect(layout(comp, 'M')).toEqual(['MFilm 0–3000', 'M2 3000–6000'])
  // The linked sound is cut along with the picture, or it would run on under M2.
  expect(layout(comp, 'A')).toEqual(['AFilm 0–3000'])
})
