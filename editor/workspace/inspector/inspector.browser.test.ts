/*
 * Drives the inspector in a browser with real mouse and key input, then checks what each gesture
 * wrote to the composition and how many undo steps it left. Each test gets a fresh composition and
 * panel through the two shared variables, and the panel is closed afterwards. A test selects a
 * clip, perhaps a tab, waits for the page to settle and acts on elements found by their test ids.
 * The history depth is read after the setup, so that only the gesture itself is counted.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { clipOf, compWith } from '../../model/testing/sampleComp'
import type { CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { openPanel, type TestPanel } from '../../panels/testing/openPanel'
import { centreOf, dragBy, press } from '../../preview/handles/testing/mouse'
import EditorInspector from './EditorInspector.vue'

let panel: TestPanel
let comp: CompositionStore

beforeEach(async () => {
  // M1 lasts to 8000 ms and the others only to 4000, so a test can put the playhead behind a clip
  // by seeking to 6000 or 9000.
  comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 8000 },
    { id: 'V1', startMs: 0, durationMs: 4000 },
    { id: 'T1', startMs: 0, durationMs: 4000 },
    { id: 'A1', startMs: 0, durationMs: 4000 },
  ])
  panel = await openPanel(EditorInspector, comp, { height: 900 })
})
afterEach(() => panel.close())

/**
 * Vue renders after the running code has finished, so a new selection or tab is not in the page at
 * once.
 */
const settled = () => new Promise(resolve => setTimeout(resolve, 30))

/**
 * Waits twice: the tabs have to fit the new clip before one is clicked, and the tab's controls
 * have to appear before a test looks for them.
 */
async function open(clipId: string, tab?: string) {
  comp.selectClip(clipId)
  await settled()
  if (tab) panel.find(`eip-tab-${tab}`).click()
  await settled()
}

/** The middle of a slider's thumb, scrolled into sight. */
async function thumbOf(testid: string) {
  const slider = panel.find(testid)
  // Has to come before the measuring, because scrolling moves the thumb away from coordinates
  // taken earlier.
  slider.scrollIntoView({ block: 'center' })
  await settled()
  const thumb = slider.querySelector('.tvp-thumb')
  if (!thumb) throw new Error(`no thumb in ${testid}`)
  return centreOf(thumb)
}

/**
 * The store chooses the id of a shape clip, so it is looked up whenever it is needed.
 */
const shapeOf = () => comp.composition.clips.find(clip => clip.shape)?.id ?? ''

describe('one drag, one undo step', () => {
  // The clip is given as a function because the shape exists only once the test has added it; an
  // id read here would be empty.
  const cases: { slider: string; clip: () => string; tab?: string; read: (clip: EditorClip) => unknown }[] = [
    { slider: 'eip-volume', clip: () => 'M1', read: clip => clip.volume },
    { slider: 'eip-speed', clip: () => 'M1', read: clip => clip.durationMs },
    { slider: 'eip-scale', clip: () => 'V1', read: clip => clip.transform?.scale },
    { slider: 'eip-border-width', clip: () => 'V1', read: clip => clip.frame?.borderWidth },
    { slider: 'eip-opacity', clip: () => 'V1', read: clip => clip.opacity },
    { slider: 'eip-text-size', clip: () => 'T1', read: clip => clip.text?.fontSizePct },
    { slider: 'eip-shape-width', clip: shapeOf, read: clip => clip.shape?.widthPct },
    { slider: 'grade-exposure', clip: () => 'M1', tab: 'color', read: clip => clip.color?.exposure },
    { slider: 'eq-band-1000', clip: () => 'A1', tab: 'eq', read: clip => clip.eq?.bands[3]?.gainDb },
  ]
  test.each(cases)('$slider', async ({ slider, clip, tab, read }) => {
    // Added before the depth is read, so that it does not count as a step of the drag.
    comp.addShapeClip('rect', 9000)
    await open(clip(), tab)
    const value = () => read(clipOf(comp, clip()))
    const before = value()
    const depth = comp.historyDepth
    await dragBy(await thumbOf(slider), -30, 0)
    // The depth check below covers both drags: one that changes nothing must leave no step behind.
    if (value() === before) await dragBy(await thumbOf(slider), 30, 0) // it stood at its lowest value
    expect(value()).not.toBe(before)
    expect(comp.historyDepth).toBe(depth + 1)
    comp.undo()
    expect(value()).toBe(before)
  })
})

test('a value can be typed, stepped with the keys and put back by a double click, each in one step', async () => {
  await open('M1')
  const volume = () => clipOf(comp, 'M1').volume
  // Steps counted from here: typing makes 1, the arrow keys 2 and the double click 3; the undo
  // goes back to 2, and the rejected word leaves it there.
  const depth = comp.historyDepth
  const number = panel.find('eip-volume-number')

  await userEvent.click(number)
  await userEvent.keyboard('45{Enter}')
  expect(volume()).toBe(0.45)
  expect(document.activeElement).toBe(document.body) // so that the editor's shortcuts work again

  panel.find('eip-volume').focus()
  // Holds the key for five repeats, which together are one step: 0.45 + 5 × 0.05 = 0.7.
  await userEvent.keyboard('{ArrowRight>5/}')
  expect(volume()).toBeCloseTo(0.7)
  expect(comp.historyDepth).toBe(depth + 2)

  await userEvent.dblClick(panel.find('eip-volume'), { position: { x: 20, y: 10 } })
  expect(volume()).toBe(1)
  expect(comp.historyDepth).toBe(depth + 3)
  comp.undo()
  expect(volume()).toBeCloseTo(0.7)

  await userEvent.click(number)
  // Text that is no number changes neither the volume nor the history.
  await userEvent.keyboard('loud{Enter}')
  expect(volume()).toBeCloseTo(0.7)
  expect(comp.historyDepth).toBe(depth + 2)
})

test('the mouse leaves the arrow keys to the editor', async () => {
  await open('M1')
  // Another slider has the focus first, so the test also shows that a drag takes it away from
  // there.
  panel.find('eip-speed').focus()
  await dragBy(await thumbOf('eip-volume'), -30, 0)
  expect(document.activeElement).toBe(document.body)
})

test('it says which of several clips it edits, and why a picture that fills the frame stays', async () => {
  await open('M1')
  const sliders = () => [...panel.find('eip-position').querySelectorAll('[role=slider]')]
  const areOff = () => sliders().map(slider => slider.getAttribute('aria-disabled'))
  // At its initial scale M1 fills the frame and has no room to move, so both position sliders are
  // off; the scale of 1.5 below gives it some.
  expect(areOff()).toEqual(['true', 'true'])
  comp.setClipTransform('M1', { scale: 1.5 })
  comp.selectClip('V1', true)
  // The first call takes M1 out of the selection and the second puts it back, which makes it the
  // clip selected last and thus the one being edited.
  comp.selectClip('M1', true)
  comp.selectClip('M1', true)
  await settled()
  expect(panel.find('eip-several').textContent).toContain('2 clips are selected')
  expect(areOff()).toEqual([null, null])
})

test('a typed value stays with its clip when the next press selects another one', async () => {
  await open('M1')
  const otherClip = document.body.appendChild(document.createElement('button'))
  otherClip.textContent = 'V1'
  // The selection changes on pointerdown, before the number field loses the focus. The typed 45 is
  // entered only by that loss, so it must still go to M1 and not to the clip selected by then.
  otherClip.addEventListener('pointerdown', () => comp.selectClip('V1'))
  await userEvent.click(panel.find('eip-volume-number'))
  await userEvent.keyboard('45')
  await userEvent.click(otherClip)
  otherClip.remove()
  expect(comp.selectedClip?.id).toBe('V1')
  expect(clipOf(comp, 'M1').volume).toBe(0.45)
  expect(clipOf(comp, 'V1').volume).toBe(1)
})

test('undo in the text field takes back what was typed in one go', async () => {
  await open('T1')
  const words = () => clipOf(comp, 'T1').text?.content
  const before = words()
  const field = panel.find('eip-text-content')
  await userEvent.click(field)
  // Two keystrokes, which a single undo has to take back together.
  await userEvent.keyboard(' 2')
  expect(words()).not.toBe(before)
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(words()).toBe(before)
  expect(document.activeElement).toBe(field)
})

test('whoever corrects a title sees it, wherever the playhead was', async () => {
  await open('T1')
  // T1 ends at 4000, so the title is out of sight here.
  panel.playback.seek(6000)
  await userEvent.click(panel.find('eip-text-content'))
  // A click into the field is no edit yet and leaves the playhead alone.
  expect(panel.playback.playheadMs.value).toBe(6000)
  await userEvent.keyboard('!')
  // The edit brings the playhead to the middle of T1, (0 + 4000) / 2.
  expect(panel.playback.playheadMs.value).toBe(2000)
})

test('whoever changes a picture sees it, and one that moves keeps the moment shown', async () => {
  await open('M1', 'color')
  panel.playback.seek(9000)
  panel.find('grade-exposure').focus()
  await userEvent.keyboard('{ArrowRight}')
  // Without keyframes any moment shows the same picture, so the playhead goes to the middle of M1.
  expect(panel.playback.playheadMs.value).toBe(4000)
  comp.addKeyframe('M1', 4000)
  panel.playback.seek(9000)
  await userEvent.keyboard('{ArrowRight}')
  // With a keyframe the moment matters, so the playhead moves only as far as it must: to the last
  // millisecond before the end at 8000.
  expect(panel.playback.playheadMs.value).toBe(7999)
})

test('an edit right after a click on a slider is a step of its own', async () => {
  await open('M1')
  const depth = comp.historyDepth
  const slider = panel.find('eip-volume').getBoundingClientRect()
  // The click changes the volume and has to close its step; if it stayed open, muting would join
  // it and the depth would grow by 1 only.
  await (await press({ x: slider.left + 20, y: slider.top + 10 })).release()
  await (await press(centreOf(panel.find('eip-mute')))).release()
  expect(clipOf(comp, 'M1')).toMatchObject({ muted: true })
  expect(comp.historyDepth).toBe(depth + 2)
})

test('tone curves: a press adds a point and drags it, a double click takes it away', async () => {
  await open('M1', 'color')
  const pad = panel.find('tone-pad')
  pad.scrollIntoView({ block: 'center' })
  await settled()
  const master = () => clipOf(comp, 'M1').color?.curves?.master
  const depth = comp.historyDepth
  const box = pad.getBoundingClientRect()
  // The press lands on the straight line at 0.5 / 0.5. Page coordinates grow downwards, so minus a
  // quarter of the height lifts the point to 0.75.
  await dragBy({ x: box.left + box.width / 2, y: box.top + box.height / 2 }, 0, -box.height / 4)
  // The two ends and the new point.
  expect(master()).toHaveLength(3)
  expect(master()?.[1]?.x).toBeCloseTo(0.5, 1)
  expect(master()?.[1]?.y).toBeCloseTo(0.75, 1)
  expect(comp.historyDepth).toBe(depth + 1)

  const point = pad.querySelectorAll('button')[1]
  if (!point) throw new Error('no point')
  await userEvent.dblClick(point)
  // Without its inner point the curve is straight again, which is stored as no curve at all.
  expect(master()).toBeUndefined()
  expect(comp.historyDepth).toBe(depth + 2)
})

test('all colours tried out in the system’s picker are one step', async () => {
  await open('T1')
  const depth = comp.historyDepth
  const picker = panel.find('eip-text-color').querySelector('input')
  if (!picker) throw new Error('no picker')
  // While it is open a colour input sends an input event for each colour tried, and change once
  // one is settled on; only the latter ends the step.
  for (const color of ['#112233', '#223344', '#334455']) {
    picker.value = color
    picker.dispatchEvent(new Event('input', { bubbles: true }))
    await settled()
  }
  picker.dispatchEvent(new Event('change', { bubbles: true }))
  expect(clipOf(comp, 'T1').text?.color).toBe('#334455')
  expect(comp.historyDepth).toBe(depth + 1)
})

test('a knob of the EQ follows the pointer in half decibels', async () => {
  await open('A1', 'eq')
  const graph = panel.find('eq-graph').getBoundingClientRect()
  const depth = comp.historyDepth
  // Up by 0.21 of the height is not exactly 5 dB; the strict comparison below holds because the
  // gain snaps to halves.
  await dragBy(centreOf(panel.find('eq-knob-1000')), 0, -0.21 * graph.height)
  expect(clipOf(comp, 'A1').eq?.bands.find(({ hz }) => hz === 1000)?.gainDb).toBe(5)
  expect(comp.historyDepth).toBe(depth + 1)
})

describe('a clip that moves', () => {
  test('shows the values of the playhead, and an edit there adds a keyframe', async () => {
    comp.addKeyframe('V1', 0)
    comp.updateKeyframeAt('V1', 0, { scale: 0.4 })
    comp.addKeyframe('V1', 4000)
    comp.updateKeyframeAt('V1', 4000, { scale: 1.4 })
    await open('V1')
    const number = panel.find('eip-scale-number') as HTMLInputElement
    panel.playback.seek(2000)
    await settled()
    // Halfway from 0.4 to 1.4 lies 0.9.
    expect(number.value).toBe('90%')

    const depth = comp.historyDepth
    await dragBy(await thumbOf('eip-scale'), 20, 0)
    // No keyframe stood at 2000, so the drag adds one there; adding it and setting its scale are
    // one step.
    expect(clipOf(comp, 'V1').keyframes?.map(({ atMs }) => atMs)).toEqual([0, 2000, 4000])
    expect(comp.historyDepth).toBe(depth + 1)
    comp.undo()
    expect(clipOf(comp, 'V1').keyframes).toHaveLength(2)
  })

  test('takes a volume into the keyframe being edited, so that the sound slides', async () => {
    comp.addKeyframe('A1', 0)
    await open('A1')
    panel.playback.seek(2000)
    await userEvent.click(panel.find('eip-volume-number'))
    await userEvent.keyboard('20{Enter}')
    // Halfway between the volume of 1 at 0 ms and the 0.2 typed at 2000 ms.
    expect(comp.volumeAtPlayhead(clipOf(comp, 'A1'), 1000)).toBeCloseTo(0.6)
  })

  test('keyframes are dragged in one step, and a click on one edits it', async () => {
    comp.addKeyframe('V1', 1000)
    comp.addKeyframe('V1', 3000)
    // Adding a keyframe opens it for editing, which would spoil the check for null below.
    comp.exitKeyframeEdit()
    await open('V1', 'motion')
    const strip = panel.find('keyframe-strip')
    // Looked up on each call, because the drag moves the button.
    const diamond = () => {
      const found = strip.querySelectorAll('button')[0]
      if (!found) throw new Error('no keyframe')
      return centreOf(found)
    }
    const depth = comp.historyDepth
    // A quarter of the strip is 1000 of the clip's 4000 ms.
    await dragBy(diamond(), strip.clientWidth / 4, 0)
    // A precision of -2 allows a difference of less than 50 ms, enough for the rounding to pixels.
    expect(clipOf(comp, 'V1').keyframes?.[0]?.atMs).toBeCloseTo(2000, -2)
    expect(comp.historyDepth).toBe(depth + 1)
    expect(comp.kfEdit).toBeNull()

    await (await press(diamond())).release()
    expect(comp.kfEdit?.clipId).toBe('V1')
    expect(comp.historyDepth).toBe(depth + 1)
  })

  test('the way to the next keyframe is drawn as a curve, in one step', async () => {
    comp.addKeyframe('V1', 1000)
    comp.addKeyframe('V1', 3000)
    await open('V1', 'motion')
    const chip = panel.find('keyframe-1-easing')
    chip.scrollIntoView({ block: 'center' })
    await settled()
    await userEvent.click(chip)
    await settled()
    const depth = comp.historyDepth
    await dragBy(centreOf(panel.find('easing-graph')), -30, 20)
    // The curve is kept on the keyframe where the way starts.
    const [first] = clipOf(comp, 'V1').keyframes ?? []
    expect(first?.easing).toBe('custom')
    expect(first?.curve).not.toEqual({ x1: 0.25, y1: 0.25, x2: 0.75, y2: 0.75 })
    expect(comp.historyDepth).toBe(depth + 1)
  })
})

test('the tab stays for clips that have it, and a selected effect opens Motion', async () => {
  const tab = () => document.querySelector('[role=tab][aria-selected=true]')?.textContent
  await open('M1', 'color')
  await open('V1')
  // V1 has a Color tab as well, so it stays open; a title has none and falls back to Edit.
  expect(tab()).toBe('Color')
  await open('T1')
  expect(tab()).toBe('Edit')
  const span = comp.addFx('V1', 'fade')
  comp.selectFx('V1', span?.id ?? null)
  await settled()
  expect(tab()).toBe('Motion')
})

test('everything works in a detached panel, which lives in another window', async () => {
  // An iframe has a document of its own, like another window, yet the test's mouse can reach it.
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position:fixed;inset:0;width:360px;height:600px;border:0'
  document.body.append(frame)
  const inner = frame.contentDocument
  if (!inner) throw new Error('no inner page')
  // Styles apply to their own document only, so the panel would lose its layout without these
  // copies.
  for (const style of document.querySelectorAll('style, link[rel=stylesheet]')) {
    inner.head.append(style.cloneNode(true))
  }
  // Appending moves the live panel instead of copying it, so its listeners and state come along.
  inner.body.append(panel.root)
  try {
    const find = (testid: string) => {
      const found = inner.querySelector<HTMLElement>(`[data-testid="${testid}"]`)
      if (!found) throw new Error(`no ${testid}`)
      return found
    }
    comp.selectClip('T1')
    await settled()
    const depth = comp.historyDepth
    const thumb = find('eip-text-size').querySelector('.tvp-thumb')
    if (!thumb) throw new Error('no thumb')
    await dragBy(centreOf(thumb), 40, 0) // the inner page lies exactly over the outer one
    expect(clipOf(comp, 'T1').text?.fontSizePct).toBeGreaterThan(6)
    expect(comp.historyDepth).toBe(depth + 1)

    await (await press(centreOf(find('eip-font')))).release()
    await settled()
    const row = find('eip-font-lobster')
    row.scrollIntoView({ block: 'center' })
    await (await press(centreOf(row))).release()
    expect(clipOf(comp, 'T1').text?.fontFamily).toBe('lobster')
  } finally {
    // Runs after a failure too; the frame covers the page and would catch the mouse of later
    // tests.
    frame.remove()
  }
})
