/*
 * Runs useSpeedShaping against a real composition store holding one six-second film, and checks
 * how drawn strokes end up in the store's undo history. The tests open the phase with
 * beginSpeedEdit, draw, then read the store back, so input, commit and undo are checked together.
 * What they expect rests on the history's depth: at the beginning, after the latest stroke, and
 * now.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { createCompositionStore } from '../../model/store'
import type { TimelineView } from '../useTimelineView'
import { useSpeedShaping } from './useSpeedShaping'

function shapedClip(speed: number) {
  const comp = createCompositionStore()
  comp.init([{ orgFileId: 'film', srcUrl: 'blob:film', mimeType: 'video/mp4', durationMs: 6000 }])
  const clip = comp.composition.clips[0]
  if (!clip) throw new Error('The film made no clip')
  const { id } = clip
  comp.asOneStep(() => comp.setClipSpeed(id, speed))
  const view = { scrollClipIntoView: () => undefined } as unknown as TimelineView
  const shaping = effectScope().run(() => useSpeedShaping(comp, view))
  if (!shaping) throw new Error('Nothing to shape with')
  function stroke(...speeds: number[]) {
    for (const to of speeds) {
      // Both points get the same speed, so speedNow can read the latest input from the first point
      // alone.
      shaping?.speedCurveInput(id, { points: [0, 1].map(atPct => ({ atPct, speed: to })), smooth: true })
    }
    shaping?.speedCurveCommit()
  }
  const speedNow = () => comp.clipById(id)?.speedCurve?.points[0]?.speed
  return { comp, id, shaping, stroke, speedNow }
}

test('the whole phase is one step of the editor, and none when nothing was drawn', () => {
  const { comp, id, shaping, stroke } = shapedClip(1.5)
  const before = comp.snapshotForSave()
  const depth = comp.historyDepth
  shaping.beginSpeedEdit(id)
  shaping.endSpeedEdit()
  expect(comp.historyDepth).toBe(depth)
  shaping.beginSpeedEdit(id)
  stroke(2, 2.5)
  stroke(3)
  shaping.endSpeedEdit()
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
})

test('strokes are undone one by one, by the bar and by the editor alike, and later ones too', () => {
  const { comp, id, shaping, stroke, speedNow } = shapedClip(1)
  comp.undo() // what can be redone from before is not the bar's business
  shaping.beginSpeedEdit(id)
  expect([shaping.canUndoStroke.value, shaping.canRedoStroke.value]).toEqual([false, false])
  stroke(1.5)
  // Three inputs before one commit make one step, so a single undo goes from 3 straight back to
  // 1.5.
  stroke(2, 2.5, 3)
  shaping.undoSpeedCurveEdit()
  expect(speedNow()).toBe(1.5)
  shaping.redoSpeedCurveEdit()
  expect(speedNow()).toBe(3)
  comp.undo()
  stroke(2)
  expect(shaping.canRedoStroke.value).toBe(false)
  comp.undo()
  expect(speedNow()).toBe(1.5)
  comp.undo()
  expect([speedNow(), shaping.canUndoStroke.value]).toEqual([undefined, false])
})

test('what else was edited during the phase keeps its own step', () => {
  const { comp, id, shaping, stroke, speedNow } = shapedClip(1)
  shaping.beginSpeedEdit(id)
  stroke(2)
  comp.renameTrack(comp.mainTrack?.id ?? '', 'Story')
  shaping.endSpeedEdit()
  comp.undo()
  // A stroke and a rename add two steps while only one stroke was counted, so endSpeedEdit merges
  // nothing and undo takes back the rename alone.
  expect([comp.mainTrack?.label, speedNow()]).toEqual(['Video', 2])
})
