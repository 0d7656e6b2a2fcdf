import { expect, test } from 'vitest'
import { createCompositionStore } from '../../model/store'
import type { TimelineView } from '../useTimelineView'
import { useSpeedShaping } from './useSpeedShaping'

function shapedClip(speed: number) {
  const comp = createCompositionStore()
  comp.init([{ orgFileId: 'film', srcUrl: 'blob:film', mimeType: 'video/mp4', durationMs: 6000 }])
  const clip = comp.composition.clips[0]
  if (!clip) throw new Error('The film made no clip')
  comp.setClipSpeed(clip.id, speed)
  const shaping = useSpeedShaping(comp, { scrollClipIntoView: () => undefined } as unknown as TimelineView)
  const stroke = (to: number) => {
    shaping.speedCurveInput(clip.id, { points: [0, 1].map(atPct => ({ atPct, speed: to })), smooth: true })
    shaping.speedCurveCommit()
  }
  return { comp, clip: () => comp.clipById(clip.id), id: clip.id, shaping, stroke }
}

test('the whole phase is one step of the editor', () => {
  const { comp, clip, id, shaping, stroke } = shapedClip(1.5)
  const before = comp.snapshotForSave()
  shaping.beginSpeedEdit(id)
  expect(clip()?.speedCurve?.points.map(({ speed }) => speed)).toEqual([1.5, 1.5])
  stroke(2)
  stroke(3)
  shaping.endSpeedEdit()
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
})

test('strokes have an undo of their own, sixty deep', () => {
  const { clip, id, shaping, stroke } = shapedClip(1)
  const speedNow = () => clip()?.speedCurve?.points[0]?.speed
  shaping.beginSpeedEdit(id)
  for (let i = 1; i <= 61; i++) stroke(1 + i / 100)
  for (let i = 0; i < 70; i++) shaping.undoSpeedCurveEdit()
  expect(speedNow()).toBeCloseTo(1.01)
  shaping.redoSpeedCurveEdit()
  expect(speedNow()).toBeCloseTo(1.02)
  stroke(2)
  expect(shaping.canRedoStroke.value).toBe(false)
})
