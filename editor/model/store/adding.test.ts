/*
 * Checks the edits that add layers, files, blocks and sound, and reads the outcome back from the
 * composition. The tests build their store with compWith, whose sample layers are T, V, M, A and B
 * from top to bottom, M being the main one; a clip's id starts with the letter of its layer.
 * Placement is compared through layout, which gives a layer's clips as name and start–end in
 * milliseconds. Several tests also undo or look at the history, because an edit has to be one undo
 * step and a refused edit none.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { NO_LENGTH_LIMIT } from '../media'
import { clipOf, compWith, layout, linkedPair } from '../testing/sampleComp'

/**
 * A video file of the given length; with no hasAudio field it counts as having sound.
 */
const media = (durationMs: number) => ({
  orgFileId: 'new',
  srcUrl: 'https://media/new',
  mimeType: 'video/mp4',
  label: 'New',
  durationMs,
})
/**
 * Two clips of 2 s end to end, so their middles lie at 1000 and 3000. Those middles decide on
 * which side a new file lands.
 */
const twoOn = (letter: string) => [
  { id: `${letter}1`, startMs: 0, durationMs: 2000 },
  { id: `${letter}2`, startMs: 2000, durationMs: 2000 },
]

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})

describe('layers', () => {
  // A new video layer goes above the others of its kind, while afterTrackId puts one right below
  // the named layer. With an unknown id the text layer ends up at the bottom.
  test('are numbered, placed by kind, and limited to 50 of a kind', () => {
    const comp = compWith([])
    expect(comp.addTrack('video')?.label).toBe('Video 3')
    comp.addTrack('audio', { afterTrackId: 'A' })
    comp.addTrack('text', { afterTrackId: 'unknown' })
    expect(comp.composition.tracks.map(({ label }) => label)).toEqual([
      ...['Text', 'Video 3', 'Video 2', 'Video', 'Audio', 'Audio 3', 'Audio 2', 'Text 2'],
    ])
    // Fills up to the limit first, so that the calls below meet a full kind. Both adding and
    // duplicating must then answer null without deepening the history.
    while (comp.canAddTrack('video')) comp.addTrack('video')
    const depth = comp.historyDepth
    expect(comp.composition.tracks.filter(({ kind }) => kind === 'video')).toHaveLength(50)
    expect([comp.addTrack('video'), comp.duplicateTrack('M'), comp.historyDepth]).toEqual([null, null, depth])
  })

  test('keep their height and name within limits', () => {
    const comp = compWith([])
    // Heights are held between 54 and 220 and rounded: 500 becomes 220, 10 becomes 54 and 100.6
    // becomes 101.
    const heights = [500, 10, 100.6].map(px => {
      comp.setTrackHeight('M', px)
      return comp.mainTrack?.height
    })
    expect(heights).toEqual([220, 54, 101])
    // A blank name is ignored, and ' Video ' trims to the name the layer already has. Neither
    // leaves an undo step, and nor do the height changes above. A name of 60 letters is cut to 40.
    comp.renameTrack('M', '   ')
    comp.renameTrack('M', ' Video ')
    expect(comp.canUndo).toBe(false)
    comp.renameTrack('M', 'x'.repeat(60))
    expect(comp.mainTrack?.label).toHaveLength(40)
  })

  test('the main one stays, an automatic one goes with its last clip', () => {
    const comp = compWith([{ id: 'V1', startMs: 0, durationMs: 3000 }])
    expect(comp.removeTrack('M')).toBe(false)
    // V1 already fills the start of V, and the search for a shape's layer skips the main one, so a
    // sixth layer is created. It disappears with its only clip, while V stays when emptied,
    // because it was not created automatically.
    const shape = comp.addShapeClip('circle', 0)
    expect(comp.composition.tracks).toHaveLength(6)
    comp.removeClip(shape?.id ?? '')
    expect(comp.composition.tracks).toHaveLength(5)
    comp.removeClip('V1')
    expect(comp.composition.tracks).toHaveLength(5)
  })

  test('a copy of a layer has clips and effects of its own that move with the same sound', () => {
    // M1 on the main layer is linked to A1. The copied clip needs fresh ids for itself and its
    // effect, yet joins the link group, so that A1 still moves together with both pictures.
    const comp = compWith(linkedPair('1', 0, 1000))
    const span = comp.addFx('M1', 'fade')
    const copy = comp.clipsOf(comp.duplicateTrack('M')?.id ?? '')[0]
    expect(copy?.id).not.toBe('M1')
    expect(copy?.fx?.[0]?.id).not.toBe(span?.id)
    expect(comp.linkedSetOf('A1')).toContain(copy?.id)
  })

  test('change places only within their kind', () => {
    const comp = compWith([])
    // The first move crosses from video to audio and is refused; the second swaps V and M, which
    // turns TVMAB into TMVAB.
    comp.reorderTrackRelative('V', 'A', 'after')
    comp.reorderTrackRelative('V', 'M', 'after')
    expect(comp.composition.tracks.map(({ id }) => id).join('')).toBe('TMVAB')
  })
})

describe('the magnetic main track', () => {
  // A space of 1 ms between clips is tolerated as rounding, one of 3 ms counts as a gap, and so
  // does an empty stretch before the first clip.
  test.each([
    [[0, 1001], 0],
    [[0, 1003], 1],
    [[500, 1500], 1],
  ])('clips of a second at %j leave %i gaps', ([first = 0, second = 0], gaps) => {
    const comp = compWith([
      { id: 'M1', startMs: first, durationMs: 1000 },
      { id: 'M2', startMs: second, durationMs: 1000 },
    ])
    expect(comp.mainGapCount()).toBe(gaps)
  })

  test('closes up when a clip or the selection is removed', () => {
    // Removing M1 pulls M2 from 1000 to 0, and A2 must come along because it is linked to M2. The
    // undo restores the pair so that removal through the selection can be tried from the same
    // state.
    const comp = compWith([...linkedPair('1', 0, 1000), ...linkedPair('2', 1000, 1000)], { snapMode: true })
    comp.removeClip('M1')
    expect([layout(comp, 'M'), clipOf(comp, 'A2').startMs]).toEqual([['M2 0–1000'], 0])
    comp.undo()
    comp.setSelection(['M1'])
    comp.removeSelectedClips()
    expect(layout(comp, 'M')).toEqual(['M2 0–1000'])
  })

  test('sound that would begin before 0 loses its head instead of playing late', () => {
    const [film, sound] = linkedPair('1', 1000, 3000, 500)
    if (!film || !sound) throw new Error('No pair')
    // The sound starts 300 ms before its film. Closing the gap moves the film from 1000 to 0,
    // which would put the sound at -300. Those 300 ms are cut from its head instead: inMs goes
    // from 200 to 500 and the length from 3300 to 3000, so both still play the same moment of the
    // source.
    const comp = compWith([film, { ...sound, startMs: 700, durationMs: 3300, inMs: 200 }])
    comp.setSnapMode(true)
    expect(clipOf(comp, 'M1')).toMatchObject({ startMs: 0, inMs: 500 })
    expect(clipOf(comp, 'A1')).toMatchObject({ startMs: 0, inMs: 500, durationMs: 3000 })
  })
})

describe('a file', () => {
  // A time equal to a clip's middle, 1000 here, puts the file before that clip. Past the end, the
  // magnetic layer closes up to 4000 while V keeps the asked 9000. NaN acts as 0, and no time at
  // all means after the last clip.
  test.each([
    { layer: 'V', atMs: 1400, places: ['V1 0–2000', 'New 2000–5000', 'V2 5000–7000'] },
    { layer: 'M', atMs: 1400, places: ['M1 0–2000', 'New 2000–5000', 'M2 5000–7000'] },
    { layer: 'M', atMs: 600, places: ['New 0–3000', 'M1 3000–5000', 'M2 5000–7000'] },
    { layer: 'M', atMs: 1000, places: ['New 0–3000', 'M1 3000–5000', 'M2 5000–7000'] },
    { layer: 'M', atMs: 9000, places: ['M1 0–2000', 'M2 2000–4000', 'New 4000–7000'] },
    { layer: 'V', atMs: 9000, places: ['V1 0–2000', 'V2 2000–4000', 'New 9000–12000'] },
    { layer: 'V', atMs: NaN, places: ['New 0–3000', 'V1 3000–5000', 'V2 5000–7000'] },
    { layer: 'V', atMs: undefined, places: ['V1 0–2000', 'V2 2000–4000', 'New 4000–7000'] },
  ])('asked for $atMs on $layer makes room', ({ layer, atMs, places }) => {
    const comp = compWith(twoOn(layer), { snapMode: true })
    const added = comp.addFileClip(layer, media(3000), atMs)
    expect(layout(comp, layer)).toEqual(places)
    expect(comp.selectedClipId).toBe(added.id)
    // One undo must take back both the new file and the shift of the clips it pushed.
    comp.undo()
    expect(layout(comp, layer)).toEqual([`${layer}1 0–2000`, `${layer}2 2000–4000`])
  })

  test('never pushes sound away from its picture', () => {
    // A1 belongs to M1, so making room at 0 would move the picture as well. The file goes to the
    // first place that fits, after A1.
    const comp = compWith(linkedPair('1', 500, 3000))
    comp.addFileClip('A', media(1000), 0)
    expect(layout(comp, 'A')).toEqual(['A1 500–3500', 'New 3500–4500'])
  })
})

describe('blocks', () => {
  test('go only on their kind of layer, to the first free place', () => {
    const comp = compWith([
      { id: 'V1', startMs: 500, durationMs: 1000 },
      { id: 'V2', startMs: 1500, durationMs: 1500 },
    ])
    // Each block is asked for on a layer of the wrong kind, and none of the three refusals may
    // leave an undo step.
    expect([comp.addAiBlock('A', 'video'), comp.addAnimateBlock('T'), comp.addVoiceBlock('M')]).toEqual([
      null,
      null,
      null,
    ])
    expect(comp.canUndo).toBe(false)
    // The time -5 is before the start, and the 500 ms free ahead of V1 are too short for a still,
    // so it lands after V2 at 3000.
    expect(comp.addAiBlock('V', 'image', -5)).toMatchObject({ startMs: 3000, srcDurationMs: NO_LENGTH_LIMIT })
    // The length of an animate block is held between 500 ms and 60 s.
    expect(comp.addAnimateBlock('M', 0, 100)?.durationMs).toBe(500)
    expect(comp.addAnimateBlock('M', 0, 90_000)?.durationMs).toBe(60_000)
    expect(comp.addVoiceBlock('A', 0)?.voice?.cast).toHaveLength(1)
  })

  test('text and shapes come from their presets', () => {
    const comp = compWith([])
    // M is not a text layer, so the request for it is passed over and the title goes to T.
    const text = comp.addTextClip('subtitle', 100, 'M')
    expect(text).toMatchObject({
      trackId: 'T',
      startMs: 100,
      label: 'Subtitle',
      text: { content: 'Your subtitle' },
    })
    // An unknown preset key falls back to a rectangle.
    const kinds = ['circle', 'line', 'unknown'].map(key => comp.addShapeClip(key, 0)?.shape?.kind)
    expect(kinds).toEqual(['circle', 'line', 'rect'])
  })

  test('nothing new lands on a layer that is switched off, unless it is asked for there', () => {
    const comp = compWith([])
    // M stays switched on, but shapes avoid the main layer unless it is named, so a new layer has
    // to be created for the shape too.
    for (const trackId of ['T', 'V', 'A', 'B']) comp.toggleTrackDisabled(trackId)
    const added = [comp.addTextClip('title', 0), comp.addShapeClip('rect', 0)].map(
      clip => clip?.trackId ?? '',
    )
    const isOff = (trackId: string) =>
      comp.composition.tracks.find(({ id }) => id === trackId)?.disabled ?? false
    expect([...added, comp.ensureAudioTrack().id].map(isOff)).toEqual([false, false, false])
    expect(comp.addTextClip('title', 0, 'T')?.trackId).toBe('T')
  })

  test('a title stands at the playhead, on a layer of its own among captions and other titles', () => {
    const comp = compWith([])
    // Captions keep their layer to themselves, and the title at 2500 would overlap the one at
    // 2000. Each therefore needs another layer; moving a title to a later gap would take it away
    // from the playhead.
    comp.addCaptionClips([{ startMs: 0, endMs: 9000, text: 'Spoken' }])
    const titles = [2000, 2500].map(atMs => comp.addTextClip('title', atMs))
    expect(titles.map(title => title?.startMs)).toEqual([2000, 2500])
    const layers = comp.composition.clips.map(({ trackId }) => trackId)
    expect(new Set(layers).size).toBe(3)
    // The second title and the layer made for it go in a single undo.
    comp.undo()
    expect(comp.composition.tracks.filter(({ kind }) => kind === 'text')).toHaveLength(2)
  })

  test.each([
    [1920, 1080],
    [1080, 1920],
    [1080, 1080],
  ])('a circle is round in a frame of %i × %i', (width, height) => {
    const circle = compWith([], { width, height }).addShapeClip('circle', 0)?.shape
    // Width and height are percentages of different sides, so they are turned into pixels before
    // they are compared.
    const roundness = ((circle?.widthPct ?? 0) * width) / ((circle?.heightPct ?? 0) * height)
    expect(roundness).toBeCloseTo(1)
  })

  test('continue the footage that touches them', () => {
    // The block starts 10 ms after V1 ends, close enough to continue it. V2 has no srcUrl and so
    // is no footage to continue, however near it is.
    const comp = compWith([
      { id: 'V1', startMs: 0, durationMs: 1000 },
      { id: 'V2', startMs: 6030, durationMs: 1000, srcUrl: undefined },
    ])
    const block = comp.addAiBlock('V', 'video', 1010)
    const { left, right } = comp.aiNeighbors(block?.id ?? '')
    expect([left?.id, right]).toEqual(['V1', null])
  })
})

describe('sound', () => {
  test('taken off a film plays as it did, on a layer with room', () => {
    const eq = { bands: [{ hz: 60, gainDb: 3 }] }
    const film = { durationMs: 2000, inMs: 300, volume: 0.5, speed: 2, fadeInMs: 200, eq }
    // A1 occupies A until 1500 and the film starts at 1000, so its sound must go to B to keep its
    // start.
    const comp = compWith([
      { id: 'M1', startMs: 1000, ...film },
      { id: 'A1', startMs: 0, durationMs: 1500 },
    ])
    expect(comp.detachAudio('M1')).toMatchObject({ ...film, trackId: 'B', startMs: 1000, label: 'M1 audio' })
    expect(clipOf(comp, 'M1')).toMatchObject({ muted: true, volume: 1, audioDetached: true })
    expect(clipOf(comp, 'M1')).not.toHaveProperty('eq')
    // A second detach finds the sound already taken and answers null.
    expect(comp.detachAudio('M1')).toBeNull()
  })

  test('taken off a film keeps its keyframes, and is heard when the film was', () => {
    const places = { xPct: 50, yPct: 50, scale: 1, opacity: 1 }
    const loud = { atMs: 0, easing: 'hold' as const, volume: 0.1 }
    const film = { startMs: 0, durationMs: 2000, keyframes: [{ ...places, ...loud }] }
    const comp = compWith([
      { id: 'M1', ...film },
      { id: 'V1', ...film },
    ])
    // With A switched off, the sound of M1, which is heard, must go to B. V1 is on a silent layer,
    // so its sound goes to the equally silent A.
    for (const trackId of ['A', 'V']) comp.toggleTrackDisabled(trackId)
    const sounds = ['M1', 'V1'].map(id => comp.detachAudio(id))
    expect(sounds).toMatchObject([
      { trackId: 'B', keyframes: [loud] },
      { trackId: 'A', keyframes: [loud] },
    ])
    expect(clipOf(comp, 'M1').keyframes).toBeUndefined()
  })

  test('belongs to the audio clip once a film and its sound are unlinked', () => {
    const comp = compWith([
      ...linkedPair('1', 0, 1000),
      { id: 'V1', startMs: 0, durationMs: 500, hasAudio: false },
    ])
    // M1 has its sound in the linked A1 and V1 has none, so there is nothing to take off either.
    expect(['M1', 'V1'].map(id => comp.detachAudio(id))).toEqual([null, null])
    // Without the link, nothing but audioDetached tells that the sound of M1 lives elsewhere. The
    // mark goes on the film and not on A1.
    comp.detachLink('M1')
    expect(comp.linkedSetOf('M1')).toEqual(['M1'])
    expect([clipOf(comp, 'M1').audioDetached, clipOf(comp, 'A1').audioDetached]).toEqual([true, undefined])
  })
})

test('what is made at the playhead is there at once, also between two milliseconds', () => {
  const comp = compWith([{ id: 'V1', startMs: 0, durationMs: 5000 }])
  // Starts are cut down to 1234; rounded up to 1235, a new clip would begin just after the
  // playhead and not show yet.
  const playheadMs = 1234.7
  comp.selectClip('V1')
  comp.copySelection()
  const made = [
    comp.splitAtPlayhead(playheadMs),
    comp.addTextClip('title', playheadMs),
    comp.addShapeClip('circle', playheadMs),
    ...comp.pasteClips(playheadMs).map(id => comp.clipById(id)),
  ]
  expect(made.map(clip => clip?.startMs)).toEqual([1234, 1234, 1234, 1234])
  expect(comp.addTextClip('title', 7999.9999999)?.startMs).toBe(8000) // a sum of frames that makes 8 s
})
