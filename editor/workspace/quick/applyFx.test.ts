/*
 * Applies browser cards to a real composition and reads the result from the clips and the toasts.
 * Between them the tests cover the choice of the cut, the place of an effect inside or outside the
 * playhead's clip, and the refusals.
 */
import { expect, test } from 'vitest'
import { editorWith, video } from '../testing/openEditor'
import { applyFxFromBrowser } from './applyFx'

// Clips of 4, 5 and 5 seconds put the cuts at 4000 and 9000 ms. From 6500 both are 2500 ms away
// and the first is kept; from 6600 the distances are 2600 and 2400, so the second wins.
test.each([
  { playheadMs: 6500, cut: 0, at: '4.0s' }, // halfway: the earlier one
  { playheadMs: 6600, cut: 1, at: '9.0s' },
])('a transition goes on the cut nearest to $playheadMs ms', ({ playheadMs, cut, at }) => {
  const { editor, comp, toasts } = editorWith()
  comp.init([video('a', 4000), video('b', 5000), video('c', 5000)])
  editor.playback.seek(playheadMs)
  applyFxFromBrowser(editor, { key: 'tr-wipe', params: { direction: 'up' } })
  expect(comp.composition.clips.findIndex(clip => clip.transitionAfter)).toBe(cut)
  expect(toasts).toEqual([`Wipe up applied at ${at}`])
})

test('an effect begins at the playhead, or with the clip; what does not fit is refused', () => {
  const { editor, comp, toasts } = editorWith()
  // The composition has no clips yet, so this call can only ask for a selection.
  applyFxFromBrowser(editor, { key: 'fade', params: {} })
  comp.init([video('a', 4000)])
  comp.selectedClipId = comp.composition.clips[0]?.id ?? null
  editor.playback.seek(1000)
  applyFxFromBrowser(editor, { key: 'fade', params: {} })
  applyFxFromBrowser(editor, { key: 'typewriter', params: {} })
  expect(comp.selectedClip?.fx).toMatchObject([{ type: 'fade', startMs: 1000 }])
  expect(toasts).toEqual([
    'Select a clip first',
    'Fade added at 1.0s',
    expect.stringMatching(/does not go on this layer/),
  ])
})

test('away from the playhead an exit stands at the end of its clip', () => {
  const { editor, comp } = editorWith()
  comp.init([video('a', 4000), video('b', 4000)])
  comp.selectedClipId = comp.composition.clips[0]?.id ?? null
  // The selected clip covers 0 to 4000 ms, so a playhead at 6000 lies outside it and the exit
  // falls back to the clip's end.
  editor.playback.seek(6000)
  applyFxFromBrowser(editor, { key: 'fade', params: { direction: 'out' } })
  const [fade] = comp.selectedClip?.fx ?? []
  expect((fade?.startMs ?? 0) + (fade?.durationMs ?? 0)).toBe(4000)
})
