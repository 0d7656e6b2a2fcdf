/*
 * Tests undo and redo through the composition store: single steps, gestures, live slider writes,
 * typing, reactivity after an undo, and the selection that goes with it. A fresh composition of
 * three clips is made before each test, so the number of steps starts from nothing. Most tests
 * compare `snapshotForSave()` before and after, which shows whether an undo restores the whole
 * state and not just the field that was edited.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { computed, effectScope, watch } from 'vue'
import type { CompositionStore } from '../store'
import { GRADE_DEFAULTS } from '../look/grade'
import { clipOf, compWith, layout } from '../testing/sampleComp'

const grade = (exposure: number) => ({ ...GRADE_DEFAULTS, exposure })
const twoClips = () =>
  compWith([
    { id: 'M1', startMs: 0, durationMs: 1000 },
    { id: 'M2', startMs: 1000, durationMs: 1000 },
    { id: 'T1', startMs: 0, durationMs: 1000 },
  ])

let comp: CompositionStore
beforeEach(() => {
  comp = twoClips()
})
// The typing test installs a fake clock, which must not leak into the tests after it.
afterEach(() => vi.useRealTimers())

/**
 * Uses up the history while counting: afterwards the composition stands at its oldest remembered
 * state.
 */
function stepsToUndo(): number {
  let steps = 0
  for (; comp.canUndo; steps++) comp.undo()
  return steps
}

describe('steps', () => {
  test('only the last hundred are kept, and a new edit empties redo', () => {
    // These 101 edits record 101 earlier states, and the limit of 100 drops the oldest, the one
    // with the original label. Undoing everything therefore ends at "Name 0".
    for (let i = 0; i < 101; i++) comp.updateClip('M1', { label: `Name ${i}` })
    expect(stepsToUndo()).toBe(100)
    expect(clipOf(comp, 'M1').label).toBe('Name 0')
    comp.renameTrack('V', 'Overlay')
    expect(comp.canRedo).toBe(false)
  })

  test('undo with nothing to undo leaves redo as it was', () => {
    comp.removeClip('M1')
    comp.undo()
    // This second undo finds nothing. Had it touched the redo steps, the redo below could not
    // remove M1 again.
    comp.undo()
    comp.redo()
    expect(comp.clipById('M1')).toBeNull()
  })

  test('turning the magnetic timeline on is undone with the gaps it closed', () => {
    comp.removeSelectedClips()
    // Opens a gap from 1000 to 5000, which switching on snap mode closes. One undo must bring back
    // both the gap and the old mode.
    comp.updateClip('M2', { startMs: 5000 })
    comp.setSnapMode(true)
    expect(layout(comp, 'M')).toEqual(['M1 0–1000', 'M2 1000–2000'])
    comp.undo()
    expect(layout(comp, 'M')).toEqual(['M1 0–1000', 'M2 5000–6000'])
    expect(comp.snapModeOn()).toBe(false)
  })
})

describe('a gesture', () => {
  // At a full history the steps of a drag used to push out everything before it.
  test.each([0, 99, 100, 150])('is one step after %i others', others => {
    for (let i = 0; i < others; i++) comp.updateClip('M2', { label: `Name ${i}` })
    const before = comp.snapshotForSave()

    // Reading the depth suspends the limit of 100 until `coalesceHistory` is called with it.
    // Without that, the 150 steps below would push out older ones, and the depth would point at
    // the wrong state.
    const depth = comp.historyDepth
    for (let i = 0; i < 150; i++) comp.setTransition('M1', { type: 'fade', durationMs: 200 + i })
    comp.coalesceHistory(depth)
    comp.undo()
    expect(comp.snapshotForSave()).toEqual(before)

    // The same drag again as an open gesture, in which edits record nothing and the end adds a
    // single step.
    comp.beginGesture()
    for (let i = 0; i < 150; i++) comp.setTransition('M1', { type: 'fade', durationMs: 200 + i })
    comp.endGesture()
    comp.undo()
    expect(comp.snapshotForSave()).toEqual(before)
    // The gesture's own step takes one of the 100 places and has just been undone, so at most 99
    // of the others are left.
    expect(stepsToUndo()).toBe(Math.min(others, 99))
  })

  test('that changes nothing is no step and keeps redo', () => {
    comp.removeClip('M1')
    comp.undo()
    comp.beginGesture()
    // The clip is at this volume already, so the end of the gesture finds no difference and redo
    // survives.
    comp.setClipVolume('M1', 1)
    comp.endGesture()
    expect([comp.canUndo, comp.canRedo]).toEqual([false, true])
  })

  test('that ends where it began is no step, whatever fields it has left behind', () => {
    comp.beginGesture()
    // Each loop ends at the value it started from. Fields that are now present at their usual
    // values do not count as a change.
    for (const part of [0.37, 3.3, 1]) comp.setClipSpeed('M1', part)
    for (const ms of [300, 0]) comp.setClipFade('M1', 'in', ms)
    for (const scale of [2, 1]) comp.setClipTransform('M1', { scale })
    comp.endGesture()
    expect(comp.canUndo).toBe(false)
  })

  test('that is cancelled leaves no trace', () => {
    comp.selectClip('M2')
    const before = comp.snapshotForSave()
    comp.beginGesture()
    // A step inside an open gesture is not recorded by itself, so cancelling the outer gesture
    // takes it back too.
    comp.asOneStep(() => comp.removeClip('M2'))
    comp.cancelGesture()
    expect(comp.snapshotForSave()).toEqual(before)
    expect([comp.selectedClipId, comp.canUndo]).toEqual(['M2', false])
  })

  test('that fails leaves no trace, not even in what undo does not cover', () => {
    comp.selectClip('M2')
    // Edited and undone at once, so that a redo step exists; the failure below must not lose it.
    comp.updateClip('M1', { label: 'Kept' })
    comp.undo()
    const before = comp.snapshotForSave()
    // Captions are compared separately, being among the things that undo does not cover.
    const captionsBefore = comp.captionState
    const failing = () =>
      comp.asOneStep(() => {
        comp.setProjectFps(60)
        comp.setShelf([{ orgFileId: 'x' }])
        comp.setCaptionLanguages({ en: [{ startMs: 0, endMs: 500, text: 'Hi' }] }, 'en', {
          ...captionsBefore.look,
          key: 'other',
        })
        comp.removeClip('M2')
        throw new Error('No more')
      })
    expect(failing).toThrow('No more')
    expect(comp.snapshotForSave()).toEqual(before)
    expect(comp.captionState).toEqual(captionsBefore)
    expect([comp.selectedClipId, comp.canUndo, comp.canRedo]).toEqual(['M2', false, true])
  })
})

describe('live edits', () => {
  test.each([
    ['colour', () => comp.setClipColor('M1', grade(0.2)), () => comp.commitColor('M1')],
    ['EQ', () => comp.setClipEq('M1', { bands: [{ hz: 60, gainDb: 3 }] }), () => comp.commitEq('M1')],
  ])('%s: undo goes back to before the slider moved', (_name, write, commit) => {
    // A step of its own, so that undoing the slider has to stop here and not at the original
    // label.
    comp.updateClip('M1', { label: 'Before' })
    const before = comp.snapshotForSave()
    // Only the first write keeps the state before it. The second must not replace that, or undo
    // would stop halfway through the drag.
    write()
    write()
    commit()
    comp.undo()
    expect(comp.snapshotForSave()).toEqual(before)
  })

  test('the same grade on a second clip is a step too, and an unchanged one is none', () => {
    // The third round writes to M2 the grade it already has, so its commit adds no step: three
    // commits, two steps.
    for (const id of ['M1', 'M2', 'M2']) {
      comp.setClipColor(id, grade(0.4))
      comp.commitColor(id)
    }
    expect(stepsToUndo()).toBe(2)
  })

  test('the grade of a keyframe can be undone', () => {
    comp.addKeyframe('M1', 500)
    comp.setColorAt('M1', 500, grade(0.5))
    comp.commitColor('M1')
    expect(clipOf(comp, 'M1').keyframes?.[0]?.grade?.exposure).toBe(0.5)
    comp.undo()
    expect(clipOf(comp, 'M1').keyframes?.[0]?.grade).toBeUndefined()
  })

  test('a keyframe can be neutral on a graded clip', () => {
    comp.setClipColor('M1', grade(0.5))
    comp.addKeyframe('M1', 500)
    // Neutral may come as a full default grade or as null. Both must give exposure 0 at the
    // keyframe and not fall back to the clip's 0.5.
    for (const neutral of [grade(0), null]) {
      comp.setColorAt('M1', 500, neutral)
      expect(comp.gradeAtPlayhead(clipOf(comp, 'M1'), 500)?.exposure).toBe(0)
    }
  })

  test('a caller that has recorded the state itself gets one step', () => {
    // The commit finds this same state on top of the stack and replaces it, so the two do not add
    // up.
    comp.pushHistory()
    comp.setClipColor('M1', grade(0.4))
    comp.commitColor('M1')
    expect(stepsToUndo()).toBe(1)
  })
})

describe('typing', () => {
  test('keystrokes in quick succession are one step, another field or a pause begins a new one', () => {
    // The fake clock also drives `Date.now()`, by which the history measures the pause between
    // edits.
    vi.useFakeTimers()
    const type = (content: string) => {
      comp.updateText('T1', { content })
      vi.advanceTimersByTime(400)
    }
    type('a')
    type('ab')
    type('abc')
    comp.updateText('T1', { color: '#FF0000' })
    type('abcd')
    // With the 400 ms from `type` this makes 600, past the limit of 500, so "abcde" begins a new
    // step.
    vi.advanceTimersByTime(200)
    type('abcde')
    const texts: string[] = []
    while (comp.canUndo) {
      comp.undo()
      texts.push(clipOf(comp, 'T1').text?.content ?? '')
    }
    // Going back, "abcde", "abcd", the colour and the first three keystrokes are each undone.
    // "abc" appears twice because undoing the colour leaves the text alone.
    expect(texts).toEqual(['abcd', 'abc', 'abc', 'Words'])
  })

  test.each([
    ['undo', () => comp.undo()],
    ['another edit', () => comp.updateClip('M1', { label: 'x' })],
    ['the end of a tool call', () => comp.coalesceHistory(comp.historyDepth)],
  ])('after %s the next keystroke is a step of its own', (_name, between) => {
    // Both keystrokes write the same field in quick succession and would share a step if nothing
    // came between them.
    comp.updateText('T1', { content: 'a' })
    between()
    const before = comp.snapshotForSave()
    comp.updateText('T1', { content: 'b' })
    expect(comp.canRedo).toBe(false)
    comp.undo()
    expect(comp.snapshotForSave()).toEqual(before)
  })
})

test('changes at any depth are still seen after undo and redo', () => {
  const scope = effectScope()
  const seen: unknown[] = []
  let changes = 0
  scope.run(() => {
    // Reads a value deep inside a clip, so it goes stale if undo puts back objects that Vue does
    // not track.
    const size = computed(() => comp.clipById('T1')?.text?.fontSizePct)
    // With `sync` each change is seen at once; otherwise several would be gathered into one call,
    // which would come after the checks.
    watch(size, value => seen.push(value), { flush: 'sync' })
    watch(comp.composition, () => changes++, { flush: 'sync', deep: true })
  })
  comp.updateText('T1', { fontSizePct: 9 })
  comp.undo()
  comp.redo()
  comp.undo()
  const changesBefore = changes
  comp.updateText('T1', { fontSizePct: 12 }, { snapshot: false })
  scope.stop()
  expect(seen).toEqual([9, 5, 9, 5, 12])
  // A single write must be noticed exactly once, even after several trips through the history.
  expect(changes).toBe(changesBefore + 1)
})

describe('selection', () => {
  test('the primary clip and the list follow each other at once', () => {
    comp.setSelection(['M1', 'M2', 'M1'])
    // The repeated M1 is dropped, and the last clip of the remaining list is the primary one.
    expect([comp.selectedClipIds, comp.selectedClipId]).toEqual([['M1', 'M2'], 'M2'])
    comp.selectedClipId = 'T1'
    expect(comp.selectedClipIds).toEqual(['T1'])
    comp.selectedClipId = null
    expect(comp.selectedClipIds).toEqual([])
  })

  test('a combined clip is selected and deselected as a whole', () => {
    comp.combineClips(['M1', 'M2'])
    comp.selectClip('M1')
    // Both parts are selected, but the clip that was asked for is the primary one, not the last in
    // the list.
    expect([comp.selectedClipIds, comp.selectedClipId]).toEqual([['M1', 'M2'], 'M1'])
    comp.selectClip('M2', true)
    expect(comp.selectedClipId).toBeNull()
  })

  test('what is gone is not selected, also when undo brings it back', () => {
    comp.setSelection(['M1', 'T1', 'M2'])
    comp.removeClip('M1')
    expect([comp.selectedClipIds, comp.selectedClipId]).toEqual([['T1', 'M2'], 'M2'])
    // Undo restores the clip M1 but does not select it again.
    comp.undo()
    expect(comp.selectedClipIds).toEqual(['T1', 'M2'])
  })

  test('undo drops a primary clip that is gone', () => {
    const added = comp.addTextClip('title', 0)
    // Adding a text clip selects it, so the undo below takes away the very clip that is selected.
    expect(comp.selectedClipId).toBe(added?.id)
    comp.undo()
    expect([comp.selectedClipId, comp.selectedClipIds]).toEqual([null, []])
  })
})
