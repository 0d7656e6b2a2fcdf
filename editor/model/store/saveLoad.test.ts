/*
 * Checks that a project starts clean, that saving leaves out what has no meaning outside the page,
 * and that loading accepts whatever it is given. Most tests build a store, change it through its
 * public methods and compare the live composition or the result of snapshotForSave. Loading is
 * tried with sound documents, with fields the editor does not know and with damaged records,
 * because a stored document is read as unknown data. Each test makes its own store, so their order
 * does not matter.
 */
import { describe, expect, test } from 'vitest'
import { reactive } from 'vue'
import { createCompositionStore } from '../store'
import { clipOf, compWith, layout, sampleClip, SAMPLE_LAYERS } from '../testing/sampleComp'

const film = { orgFileId: 'film', srcUrl: 'https://media/film', mimeType: 'video/mp4', durationMs: 5000 }

describe('a new project', () => {
  // One running start serves both layers: the song takes 0–3000 on the audio layer, so the film
  // begins at 3000 on the video layer. The photo gets 4000 and not its stated 9000, the infinite
  // recording gets 4000 too, and the 50 ms file is stretched to 120, which gives 16000–16120.
  test('lays its first media end to end', () => {
    const comp = createCompositionStore()
    const song = { ...film, mimeType: 'audio/mpeg', durationMs: 3000, label: 'Song' }
    const photo = { ...film, mimeType: 'image/png', durationMs: 9000, label: 'Photo' }
    // Players call the length of an unfinished recording infinite.
    comp.init([song, film, photo, { ...film, durationMs: Infinity }, { ...film, durationMs: 50 }])
    const tracks = comp.composition.tracks
    expect(tracks.map(({ label }) => label)).toEqual(['Text', 'Video', 'Audio'])
    expect(layout(comp, tracks[2]?.id ?? '')).toEqual(['Song 0–3000'])
    expect(layout(comp, tracks[1]?.id ?? '')).toEqual([
      ...['Clip 3000–8000', 'Photo 8000–12000', 'Clip 12000–16000', 'Clip 16000–16120'],
    ])
  })

  // The store is filled with a shelf, captions, a keyframe edit and a coloured clip before init
  // runs on the same store. A field that init forgot to reset would show up here with its former
  // value, such as 60 instead of 30 for fps.
  test('takes nothing over from the project before it', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 1000 }], { fps: 60, extraAspects: ['1:1'] })
    comp.setShelf([film])
    comp.setCaptionLanguages({ en: [{ startMs: 0, endMs: 900, text: 'Hi' }] }, 'en')
    comp.enterKeyframeEdit('M1', 0)
    comp.setClipColor('M1', null)
    comp.init([])
    const { composition } = comp.snapshotForSave()
    // The shelf is deleted by init, and the saved form writes an empty list in its place.
    expect(composition).toMatchObject({ fps: 30, extraAspects: [], shelf: [], clips: [], snapMode: true })
    expect(comp.captionState).toMatchObject({ active: '', languages: [], hasCaptions: false })
    expect([comp.kfEdit, comp.selectedClipId, comp.canUndo]).toEqual([null, null, false])
  })
})

describe('saving', () => {
  // Only addresses that start with blob: are dropped, so the tovu-local one stays. The clip loses
  // its address when the project is saved, the shelf item already in setShelf. Flags that are off
  // are not written at all, hence no cloudSync or snapMode.
  test('leaves out what holds only in this page', () => {
    const comp = compWith([
      { id: 'M1', startMs: 0, durationMs: 1000, srcUrl: 'blob:x', orgFileId: 'pending-1-a', label: '' },
      { id: 'M2', startMs: 1000, durationMs: 1000, srcUrl: 'tovu-local://g', orgFileId: 'local:g' },
      { id: 'A1', startMs: 0, durationMs: 1000, orgFileId: 'music:7' },
    ])
    comp.setShelf([{ ...film, label: 'Shelf', srcUrl: 'blob:y' }, { orgFileId: 'pending-1-a' }])
    const { composition, mediaRefs } = comp.snapshotForSave()
    expect(composition.clips[0]).not.toHaveProperty('srcUrl')
    expect(composition.clips[1]?.srcUrl).toBe('tovu-local://g')
    expect(composition.shelf?.[0]).not.toHaveProperty('srcUrl')
    expect(composition).not.toHaveProperty('cloudSync')
    expect(composition).not.toHaveProperty('snapMode')
    // The id pending-1-a is on a clip and on the shelf but gives one entry, taken from the clip,
    // whose empty label becomes "clip". Ids that start with music: or local: give no entry.
    expect(mediaRefs).toEqual([
      { orgFileId: 'pending-1-a', displayName: 'clip', mimeType: 'video/mp4', sizeBytes: 0 },
      { orgFileId: 'film', displayName: 'Shelf', mimeType: 'video/mp4', sizeBytes: 0 },
    ])
  })

  // Blocks of several kinds go through the readers here, so a field that a reader drops or changes
  // makes the two snapshots differ. The trip through JSON turns the document into what storage
  // would hand back.
  test('and loading again gives the same document', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 2000 }], { snapMode: true })
    comp.addShapeClip('glass', 0)
    comp.addKeyframe('M1', 500)
    comp.addFx('M1', 'snow')
    comp.addVoiceBlock('A', 0)
    comp.addAnimateBlock('V', 0)
    comp.setClipEq('M1', { bands: [{ hz: 60, gainDb: 3 }] })
    const saved = comp.snapshotForSave()
    const again = createCompositionStore()
    again.loadComposition(JSON.parse(JSON.stringify(saved.composition)))
    expect(again.snapshotForSave()).toEqual(saved)
  })
})

describe('loading', () => {
  // An address passed in wins over the stored one, and a file without a new address keeps what it
  // had. With neither, a local: id may yield one by itself, which the third id does and the fourth
  // does not.
  test('finds the address of each file', () => {
    const comp = createCompositionStore()
    const clip = { startMs: 0, durationMs: 1000, srcUrl: 'https://old' }
    const clips = [
      { ...clip, id: 'M1', orgFileId: 'a' },
      { ...clip, id: 'M2', orgFileId: 'b' },
      { ...clip, id: 'V1', orgFileId: 'local:grant', srcUrl: undefined },
      { ...clip, id: 'V2', orgFileId: 'local:name.mp4:77', srcUrl: undefined },
    ].map(sampleClip)
    comp.loadComposition({ tracks: SAMPLE_LAYERS, clips }, { a: 'https://new' })
    expect(comp.composition.clips.map(({ srcUrl }) => srcUrl)).toEqual([
      ...['https://new', 'https://old', 'tovu-local://grant', undefined],
    ])
  })

  // A refused id costs a clip just that field, and the clip stays. A shelf item is nothing without
  // its file, so it goes altogether.
  test.each(['../../../account/sessions?a=', 'a/../b', 'a%2fb', 'music:a/b', 'file-1'])(
    'takes a file id such as %s only when it is one',
    orgFileId => {
      const comp = createCompositionStore()
      const clip = sampleClip({ id: 'M1', startMs: 0, durationMs: 1000, orgFileId })
      comp.loadComposition({ tracks: SAMPLE_LAYERS, clips: [clip], shelf: [{ orgFileId }] })
      const isId = ['music:a/b', 'file-1'].includes(orgFileId)
      expect(comp.composition.clips[0]?.orgFileId).toBe(isId ? orgFileId : undefined)
      expect(comp.composition.shelf).toHaveLength(isId ? 1 : 0)
    },
  )

  // Unknown fields are placed on the project, a track, a clip and inside a transform, since each
  // level is read by different code. The undo after an edit checks that history copies keep them
  // as well. The last load checks that they do not leak into the next project.
  test('keeps what belongs to other versions of the editor', () => {
    const comp = createCompositionStore()
    const clip = {
      ...sampleClip({ id: 'M1', startMs: 0, durationMs: 1000 }),
      future: { deep: [1, { two: 'x' }] },
      transform: { xPct: 50, yPct: 50, scale: 1, skew: 3 },
    }
    const tracks = [{ ...SAMPLE_LAYERS[2], colour: 'red' }]
    const saved = {
      width: 100,
      height: 100,
      fps: 30,
      extraAspects: [],
      shelf: [],
      tracks,
      clips: [clip],
      chapters: [5],
    }
    comp.loadComposition(saved)
    expect(comp.snapshotForSave().composition).toEqual(saved)
    comp.updateClip('M1', { label: 'x' })
    comp.undo()
    expect(comp.snapshotForSave().composition).toEqual(saved)
    comp.loadComposition({})
    expect(comp.snapshotForSave().composition).not.toHaveProperty('chapters')
  })

  // One clip is small by its transform and one by its keyframes, and both must end up full size in
  // the middle. The third has the same transform as the first but lies on another layer, where
  // being small is a normal choice, so it keeps its place.
  test('a picture that an earlier version left small on the main layer fills the frame', () => {
    const transform = { xPct: 70, yPct: 50, scale: 0.4 }
    const keyframes = [0, 500].map(atMs => ({ atMs, easing: 'linear' as const, ...transform }))
    const comp = compWith([
      { id: 'M1', startMs: 0, durationMs: 1000, transform },
      { id: 'M2', startMs: 1000, durationMs: 1000, keyframes },
      { id: 'V1', startMs: 0, durationMs: 1000, transform },
    ])
    // Measured at the start of each clip, where the first keyframe of the second clip lies.
    const places = comp.composition.clips.map(clip => comp.transformAtPlayhead(clip, clip.startMs))
    const full = { xPct: 50, yPct: 50, scale: 1 }
    expect(places).toMatchObject([full, full, transform])
  })

  // A status of work in progress would wait for a result that cannot come after loading. The
  // prompt survives the reset, and an animation that already has its html counts as ready.
  test('nothing that nobody is working on stays marked as being made', () => {
    const comp = compWith([])
    const ai = comp.addAiBlock('V', 'video')
    const animation = comp.addAnimateBlock('V')
    comp.setAiState(ai?.id ?? '', { status: 'generating', prompt: 'A cat' })
    comp.updateAnimate(animation?.id ?? '', { status: 'rendering', html: '<p>' })
    comp.loadComposition(comp.snapshotForSave().composition)
    expect(clipOf(comp, ai?.id ?? '').ai).toMatchObject({ status: 'empty', prompt: 'A cat' })
    expect(clipOf(comp, animation?.id ?? '').animate?.status).toBe('ready')
  })

  // The object with a length of 3 looks like a list but is none, and the width is text, so neither
  // may be used. Unlike init, loading leaves snapMode off unless the document turns it on.
  test.each([null, 'text', 7, [], {}, { tracks: 'x', clips: { length: 3 }, width: '1', fps: NaN }])(
    '%j gives an empty project',
    stored => {
      const comp = createCompositionStore()
      comp.loadComposition(stored)
      expect(comp.composition).toMatchObject({
        width: 1920,
        height: 1080,
        fps: 30,
        clips: [],
        snapMode: false,
      })
      expect(comp.mainTrack?.label).toBe('Video')
    },
  )

  // Expected to survive are three clips of eight and one stored layer of four. The second clip
  // repeats the id M1 and gets another. The third names a layer that has no record, so a video
  // layer with the id "lost" is made for it.
  test('a damaged record costs that record', () => {
    const good = sampleClip({ id: 'M1', startMs: 0, durationMs: 1000 })
    const keyframes = [{ atMs: 600, easing: 'linear' }, null, { atMs: '5' }, { atMs: 100, easing: 'wobble' }]
    const comp = createCompositionStore()
    comp.loadComposition({
      tracks: [
        null,
        { id: 'M', kind: 'video', isMain: true },
        { id: 'M', kind: 'video' },
        { id: 'Z', kind: 'smell' },
      ],
      clips: [
        ...[
          null,
          'clip',
          {},
          { ...good, id: 'bad', durationMs: Infinity },
          { ...good, id: 'worse', startMs: '1' },
        ],
        good,
        { ...good, startMs: 1000, volume: 99, speed: -3, label: 5, opacity: NaN, keyframes },
        { ...good, id: 'M3', trackId: 'lost', startMs: 0 },
      ],
    })
    const [first, second, third] = comp.composition.clips
    expect(comp.composition.clips).toHaveLength(3)
    expect(first).toEqual(good)
    expect(second?.id).not.toBe('M1')
    // Numbers out of range go to the nearest limit, 99 to 2 and -3 to 0.25, while NaN gives the
    // usual opacity of 1.
    expect(second).toMatchObject({ volume: 2, speed: 0.25, opacity: 1 })
    expect(second).not.toHaveProperty('label')
    // Keyframes come back in order of time. The one with an unknown easing stays and becomes
    // linear, but those without a numeric time are dropped.
    expect(second?.keyframes).toEqual([
      { atMs: 100, easing: 'linear' },
      { atMs: 600, easing: 'linear' },
    ])
    expect(comp.trackKindOf(third?.trackId ?? '')).toBe('video')
    expect(comp.composition.tracks.map(({ id }) => id)).toEqual(['M', 'lost'])
  })

  // Puts text in place of each number of a saved project and searches the loaded result for it.
  // This covers nested values such as keyframes, frames and speed curves without naming each
  // field.
  test('wherever a number belongs, only finite numbers get in', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 2000 }])
    comp.addShapeClip('glass', 0)
    comp.addKeyframe('M1', 500)
    comp.addFx('M1', 'snow')
    comp.setClipFrame('M1', { shape: 'rounded', radiusPct: 5, borderWidth: 2, borderColor: '#FFFFFF' })
    comp.setSpeedCurve('M1', { points: [{ atPct: 0, speed: 2 }], smooth: true })
    const saved = comp.snapshotForSave().composition

    const expression = '1:enable=0,[x]'
    const spoiled = JSON.parse(JSON.stringify(saved), (_key, value: unknown) =>
      typeof value === 'number' ? expression : value,
    ) as typeof saved
    // Times that a clip can't do without stay sound, so that the rest of it is read.
    spoiled.clips.forEach((clip, i) => Object.assign(clip, { startMs: i * 5000, durationMs: 2000 }))
    const other = createCompositionStore()
    other.loadComposition(spoiled)
    expect(other.composition.clips).toHaveLength(2)
    expect(JSON.stringify(other.composition)).not.toContain(expression)
  })

  // Loading has to copy: if the store kept the caller's transform, the scale of 3 would appear in
  // the caller's document too. The document is reactive here because a caller may pass a Vue
  // proxy.
  test('the caller may go on using its document', () => {
    const clips = [
      sampleClip({ id: 'M1', startMs: 0, durationMs: 1000, transform: { xPct: 1, yPct: 1, scale: 1 } }),
    ]
    const document = reactive({ tracks: SAMPLE_LAYERS, clips })
    const comp = createCompositionStore()
    comp.loadComposition(document)
    comp.setClipTransform('M1', { scale: 3 })
    expect(document.clips[0]?.transform?.scale).toBe(1)
    expect(comp.snapshotForSave().composition.clips[0]?.transform?.scale).toBe(3)
  })
})
