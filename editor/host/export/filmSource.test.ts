/*
 * Checks how a film stands to the project on screen before and after an edit, by comparing two
 * filmSource values taken from one composition store.
 */
import { expect, test } from 'vitest'
import { createCompositionStore } from '../../model/store'
import { OpenProject } from '../../services/project/openProject'
import { filmSource, standingOf } from './filmSource'

/**
 * Each call makes a new object, so two projects opened as 'trip' can match only by file id, and
 * two with a null id don't match at all.
 */
const opened = (fileId: string | null) => new OpenProject({ fileId })
const trip = opened('trip')
const draft = opened(null)

test.each([
  { of: 'the project that is still open', from: trip, now: trip, standing: 'outdated' },
  { of: 'a project that was closed and opened again', from: trip, now: opened('trip'), standing: 'outdated' },
  { of: 'another project', from: trip, now: opened('harbour'), standing: 'foreign' },
  { of: 'a new project, beside another new one', from: draft, now: opened(null), standing: 'foreign' },
])('after an edit, the film of $of is $standing', ({ from, now, standing }) => {
  const comp = createCompositionStore()
  comp.init([])
  const madeFrom = filmSource(from, comp.composition)
  // Equal content decides before the projects are compared, so even the 'foreign' rows start as
  // 'current'.
  expect(standingOf(madeFrom, filmSource(now, comp.composition))).toBe('current')
  comp.addTextClip('Hello', 0)
  expect(standingOf(madeFrom, filmSource(now, comp.composition))).toBe(standing)
})
