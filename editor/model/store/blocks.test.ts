/*
 * Checks how files, AI pictures, animations and voices get into the clips of a composition, and
 * which of these changes undo may take back. The cases drive a store through its public methods
 * and read the clips again, often after undo and redo, because facts about a file and the progress
 * of a block must hold in every stored state while ordinary edits must still be undone. Blocks are
 * created first and then resolved with a file, and expected times follow from neighbouring clips
 * and from the length of that file.
 */
import { describe, expect, test } from 'vitest'
import { NO_LENGTH_LIMIT } from '../media'
import { createCompositionStore } from '../store'
import { clipOf, compWith } from '../testing/sampleComp'
import { assetToken } from './blocks'

const result = { orgFileId: 'made', srcUrl: 'https://media/made', mimeType: 'video/webm', durationMs: 4000 }

describe('facts about files hold in every state that undo can bring back', () => {
  const comp = () => {
    const store = compWith([{ id: 'M1', startMs: 0, durationMs: 1000, orgFileId: 'local:a.mp4:9' }])
    store.copySelection()
    store.updateClip('M1', { label: 'Later' })
    store.updateClip('M1', { label: 'Undone' })
    store.undo()
    return store
  }
  // Reads now, after one undo, before every redo and after the last. The set folds equal answers,
  // so a single entry in the result means that all visited states agree.
  const inEveryState = (store: ReturnType<typeof comp>, read: () => unknown) => {
    const seen = new Set([read()])
    for (store.undo(); store.canRedo; store.redo()) seen.add(read())
    return [...seen.add(read())]
  }

  test('the id of an upload that has landed', () => {
    const store = comp()
    store.swapMediaId('local:a.mp4:9', 'real')
    expect(inEveryState(store, () => clipOf(store, 'M1').orgFileId)).toEqual(['real'])
  })

  test('a file that is missing, and found again elsewhere', () => {
    const store = comp()
    const mark = { fileName: 'a.mp4', reason: 'missing' } as const
    expect(store.markUnresolved('local:a.mp4:9', mark)).toBe(true)
    expect(store.markUnresolved('local:a.mp4:9', { ...mark, fileName: 'b' })).toBe(false)
    expect(store.unresolvedClips()).toHaveLength(1)
    expect(store.relinkSource('local:a.mp4:9', { orgFileId: 'real', srcUrl: 'u' })).toBe(true)
    expect(inEveryState(store, () => clipOf(store, 'M1').unresolved)).toEqual([undefined])
    expect(store.restoreSource('real', 'v')).toBe(false)
  })

  test('also while a gesture is open that is then cancelled', () => {
    const store = comp()
    store.beginGesture()
    store.setClipVolume('M1', 0.3)
    store.swapMediaId('local:a.mp4:9', 'real')
    store.cancelGesture()
    // Cancelling takes the volume back to 1 but must not bring back the id of the upload, which
    // was swapped in the middle of the gesture.
    expect(clipOf(store, 'M1')).toMatchObject({ orgFileId: 'real', volume: 1 })
  })
})

test('a file in place of another one has a length of its own', () => {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 5000, srcDurationMs: 9000 }])
  comp.resolveClipSource('M1', { orgFileId: 'shorter', srcUrl: 'u', durationMs: 3000 })
  // The clip stays 5000 ms long although its new file has only 3000; the 9000 of the old file must
  // not survive.
  expect(clipOf(comp, 'M1')).toMatchObject({ durationMs: 5000, srcDurationMs: 3000 })
  comp.resolveClipSource('M1', { orgFileId: 'photo', srcUrl: 'v', mimeType: 'image/png' })
  // The image comes without a length, and the 3000 of the file before it would wrongly limit the
  // clip.
  expect(clipOf(comp, 'M1').srcDurationMs).toBe(NO_LENGTH_LIMIT)
})

test('undoing another edit leaves in a block what was written into it', () => {
  const comp = compWith([{ id: 'V1', startMs: 20_000, durationMs: 1000 }])
  const voiceId = comp.addVoiceBlock('A', 0)?.id ?? ''
  const pictureId = comp.addAiBlock('V', 'image')?.id ?? ''
  comp.selectClip(voiceId)
  comp.copySelection()
  comp.updateClip('V1', { label: 'Other' })
  comp.removeClip(voiceId)
  // With the block off the timeline, this can only reach the states in the history, from which the
  // undo below fetches it.
  comp.setVoiceState(voiceId, { recordingOrgFileId: 'take' }) // saved when its block was gone
  comp.undo()
  comp.setVoiceState(voiceId, { prompt: 'A hike' })
  comp.setAiState(pictureId, { prompt: 'A hill' })
  const written = () => [clipOf(comp, voiceId).voice, clipOf(comp, pictureId).ai]
  const all = [{ prompt: 'A hike', recordingOrgFileId: 'take' }, { prompt: 'A hill' }]
  expect(written()).toMatchObject(all)
  comp.undo()
  expect(clipOf(comp, 'V1').label).not.toBe('Other')
  expect(written()).toMatchObject(all)
  comp.redo()
  expect(written()).toMatchObject(all)
  const [copy = ''] = comp.pasteClips(30_000)
  expect(clipOf(comp, copy).voice).not.toHaveProperty('prompt') // as it was copied
})

describe('AI blocks', () => {
  test('become footage for good', () => {
    const comp = compWith([])
    const id = comp.addAiBlock('V', 'video')?.id ?? ''
    comp.setAiState(id, { status: 'generating' })
    comp.updateClip(id, { opacity: 0.5 })
    comp.resolveAiBlock(id, result)
    expect(clipOf(comp, id)).toMatchObject({
      sourceType: 'file',
      orgFileId: 'made',
      durationMs: 5000,
      srcDurationMs: 4000,
    })
    // This takes back the opacity alone: the file was put into the earlier state as well.
    comp.undo()
    expect(clipOf(comp, id)).toMatchObject({ sourceType: 'file', opacity: 1 })
    expect(clipOf(comp, id)).not.toHaveProperty('ai')
  })

  test('a copy of one that is being made is not being made', () => {
    const comp = compWith([])
    const id = comp.addAiBlock('V', 'video')?.id ?? ''
    comp.setAiState(id, { status: 'generating' })
    const [copy = ''] = comp.duplicateSelection()
    expect([clipOf(comp, id).ai?.status, clipOf(comp, copy).ai?.status]).toEqual(['generating', 'empty'])
  })
})

describe('animations', () => {
  test('are rendered, and live again when their length changes', () => {
    const comp = compWith([{ id: 'V1', startMs: 8000, durationMs: 1000 }])
    const id = comp.addAnimateBlock('V', 0)?.id ?? ''
    comp.updateAnimate(id, { html: '<p>', status: 'rendering' })
    comp.resolveAnimateRender(id, { ...result, alpha: true })
    expect(clipOf(comp, id)).toMatchObject({
      sourceType: 'file',
      durationMs: 4000,
      alphaVideo: true,
      label: 'Animation',
      animate: { status: 'ready', renderedHtml: '<p>', renders: 1 },
    })
    // The wish is capped at 60 000 for the animation, but the clip ends at 8000, where V1 begins.
    comp.setAnimateDuration(id, 70_000)
    expect(clipOf(comp, id)).toMatchObject({
      sourceType: 'animate',
      durationMs: 8000,
      animate: { durationMs: 60_000 },
    })
    expect(clipOf(comp, id)).not.toHaveProperty('orgFileId')
    // The first undo returns to the rendered file, the second to the document before it. That one
    // says ready, not rendering, because the status was carried into it.
    comp.undo()
    comp.undo()
    expect(clipOf(comp, id)).toMatchObject({
      sourceType: 'animate',
      animate: { status: 'ready', html: '<p>' },
    })
  })

  // The extension goes, and unusable characters become hyphens that are trimmed at the ends. A
  // leading underscore is no valid start, so “a-” is put before it, and a name of which nothing is
  // left becomes “asset”.
  test.each([
    ['Hero Shot.PNG', [], 'hero-shot'],
    ['Hero Shot.PNG', ['hero-shot'], 'hero-shot-2'],
    ['_intro.mp4', [], 'a-_intro'],
    ['_intro.mp4', ['a-_intro'], 'a-_intro-2'],
    ['Ü.png', [], 'asset'],
  ])('their document calls %s beside %j %s', (name, taken, token) => {
    expect(assetToken(name, new Set(taken))).toBe(token)
  })

  test('keep 12 assets and 200 messages', () => {
    const comp = compWith([])
    const id = comp.addAnimateBlock('V')?.id ?? ''
    const asset = { name: 'x', kind: 'image', mimeType: 'image/png', url: 'u' } as const
    const tokens = Array.from(
      { length: 13 },
      (_, i) => comp.attachAnimateAsset(id, { ...asset, mediaId: `m${i}` })?.token,
    )
    // All share the name x, so the twelve stored ones need twelve different tokens; the attempt
    // after them yields undefined, the thirteenth entry of the set.
    expect([new Set(tokens).size, tokens[12]]).toEqual([13, undefined])
    for (let i = 0; i <= 200; i++) comp.addAnimateMessage(id, { role: 'user', text: `${i}` })
    expect(clipOf(comp, id).animate?.transcript).toHaveLength(200)
    expect(clipOf(comp, id).animate?.transcript[0]?.text).toBe('1')
  })
})

describe('voice', () => {
  test('a generated voice takes its own length', () => {
    const comp = compWith([{ id: 'A1', startMs: 15_000, durationMs: 1000 }])
    const id = comp.addVoiceBlock('A', 0)?.id ?? ''
    comp.resolveVoiceBlock(id, { orgFileId: 'v', srcUrl: 'u', durationMs: 16_500 })
    expect(clipOf(comp, id)).toMatchObject({ durationMs: 16_500, mimeType: 'audio/mpeg', sourceType: 'file' })
    // A1 began at 15 000 and is pushed to the end of the longer voice.
    expect(clipOf(comp, 'A1').startMs).toBe(16_500)
  })

  test('a cleaned clip switches between its files, asking for an address it does not know', () => {
    const comp = compWith([{ id: 'A1', startMs: 0, durationMs: 1000 }])
    const url = clipOf(comp, 'A1').srcUrl
    comp.applyVoiceCleanup('A1', { orgFileId: 'clean', srcUrl: 'c', streamPath: '/c', strength: 'light' })
    // Null says that the address of the file now wanted is known; otherwise the id of that file
    // comes back.
    expect(comp.setCleanupBypass('A1', true)).toBeNull()
    expect(clipOf(comp, 'A1')).toMatchObject({ orgFileId: 'file-A1', srcUrl: url })

    const reopened = createCompositionStore()
    reopened.loadComposition(comp.snapshotForSave().composition)
    expect(reopened.setCleanupBypass('A1', false)).toBe('clean')
    // The clip now uses the cleaned file, so an address for the other one must be ignored.
    reopened.setCleanupSrcUrl('A1', 'file-A1', 'wrong')
    expect(clipOf(reopened, 'A1')).not.toHaveProperty('srcUrl')
    reopened.setCleanupSrcUrl('A1', 'clean', 'again')
    expect(reopened.removeVoiceCleanup('A1')).toBeNull()
    expect(clipOf(reopened, 'A1')).toMatchObject({ orgFileId: 'file-A1', srcUrl: url })
  })
})
