/*
 * Checks how layouts are stored, read back and fitted, and the arithmetic that shares the space
 * among docked panels. The storage tests install a shell over a plain object, so they can plant
 * raw entries and look at the keys written; it is removed after each test. The arrangement tests
 * need no page, only a default layout with some panels marked as away.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { installEditorShell } from '../../services/editorShell'
import { arrange, columnWidth, fitColumns, topHeight, widestColumn } from './arrangement'
import {
  clampWorkspaceLayout,
  currentDisplaySignature,
  defaultLayout,
  loadWorkspaceLayout,
  saveWorkspaceLayout,
  type LiveLayout,
  type PanelName,
} from './workspaceLayout'

/**
 * Hands the entries back, so a test can see what was written to them.
 */
function shellWith(entries: Record<string, string>, displaySignature = 'two') {
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: {},
    displaySignature: () => displaySignature,
    storage: { get: key => entries[key] ?? null, set: (key, value) => void (entries[key] = value) },
  })
  return entries
}
afterEach(() => installEditorShell(null))

const frame = { x: 1, y: 2, w: 400, h: 300 }
const docked = { floating: false, pipped: false }

describe('a stored layout', () => {
  test('comes back for the same monitors only', () => {
    const entries = shellWith({})
    // 411 differs from the default of 300, so an equal result can't come from defaults.
    const layout = { ...defaultLayout(), leftW: 411 }
    saveWorkspaceLayout(layout)
    expect(Object.keys(entries)).toEqual(['tovu-mallo-workspace:two'])
    expect(loadWorkspaceLayout()).toEqual(layout)
    expect(loadWorkspaceLayout('one')).toBeNull()
  })

  test('is read field by field', () => {
    const read = (stored: unknown) => {
      // A string goes in as it is, which allows for broken JSON; other values are encoded first.
      shellWith({ 'tovu-mallo-workspace:two': typeof stored === 'string' ? stored : JSON.stringify(stored) })
      return loadWorkspaceLayout()
    }
    expect(read('{')).toBeNull()
    expect(read('null')).toBeNull()
    expect(read({ leftW: 'wide', rightW: 400 })).toEqual({
      leftW: 300,
      rightW: 400,
      topFraction: 0.5,
      panels: {},
    })
    // One fault each: entries that are no objects are dropped, 1 counts as true, and a missing or
    // non-numeric field becomes 0. A window 79 wide is below the least of 80 and is left out, as
    // is the unknown field.
    const panels = {
      library: null,
      preview: 'left',
      inspector: { pipped: 1, x: 'a', w: 200, win: { ...frame, w: 79 } },
      timeline: { ...docked, ...frame, win: frame, more: 1 },
    }
    expect(read({ panels })?.panels).toEqual({
      inspector: { floating: false, pipped: true, x: 0, y: 0, w: 200, h: 0 },
      timeline: { ...docked, ...frame, win: frame },
    })
  })

  test('needs no working storage', () => {
    // No shell is installed at this point, so there is no storage at all; further down there is
    // one that throws.
    expect(loadWorkspaceLayout()).toBeNull()
    const refuse = () => {
      throw new Error('refused')
    }
    installEditorShell({
      platform: 'web',
      connection: { apiBase: '' },
      capabilities: {},
      storage: { get: refuse, set: refuse },
    })
    expect(loadWorkspaceLayout()).toBeNull()
    expect(() => saveWorkspaceLayout(defaultLayout())).not.toThrow()
  })

  test('fits into another window', () => {
    const fitted = (width: number, height = 720) =>
      clampWorkspaceLayout(
        {
          leftW: 900,
          rightW: 100,
          topFraction: 0.95,
          panels: {
            library: { ...docked, x: -5000, y: -10, w: 400, h: 300 },
            timeline: { ...docked, x: 9000, y: 9000, w: 9000, h: 50, win: frame },
          },
        },
        { width, height },
      )
    // A side may take (1280 - 340) / 2 = 470 at most and 220 at least. The library keeps 72 px in
    // reach on the left: 72 - 400 = -328. The timeline is cut to 1280 by 140 and stops at 1280 -
    // 72 = 1208 and 720 - 72 = 648. Its win is a place on the screen, not in the page, and stays
    // as it was.
    expect(fitted(1280)).toEqual({
      leftW: 470,
      rightW: 220,
      topFraction: 0.85,
      panels: {
        library: { ...docked, x: -328, y: 0, w: 400, h: 300 },
        timeline: { ...docked, x: 1208, y: 648, w: 1280, h: 140, win: frame },
      },
    })
    // (700 - 340) / 2 = 180 is less than the least width, which wins.
    expect(fitted(700).leftW).toBe(220)
  })
})

test('without a shell, the screen names the arrangement', () => {
  const { width, height } = screen
  expect(currentDisplaySignature()).toBe(`${width}x${height}@1`)
})

describe('the docked panels', () => {
  const layoutWithout = (...away: PanelName[]): LiveLayout => {
    const layout = defaultLayout()
    for (const panel of away) layout.panels[panel].pipped = true
    return layout
  }

  test.each([
    { away: [], flexible: 'preview', gutters: { library: 'left', preview: 'right' } },
    { away: ['preview'], flexible: 'library', gutters: { library: 'right' } },
    { away: ['library'], flexible: 'preview', gutters: { preview: 'right' } },
    { away: ['library', 'preview'], flexible: 'inspector', gutters: {} },
    { away: ['library', 'preview', 'inspector'], flexible: undefined, gutters: {} },
  ] as const)('without $away, $flexible takes the free width', ({ away, flexible, gutters }) => {
    // The timeline is not part of the top row, so three panels away leave that row empty.
    expect(arrange(layoutWithout(...away))).toMatchObject({ flexible, gutters, topIsAway: away.length === 3 })
  })

  test('share what a narrow window lacks', () => {
    const layout = { ...defaultLayout(), leftW: 300, rightW: 400 }
    // After 340 for the middle and 16 for two gutters, 644 px remain for 700 px of columns; each
    // gives up half of the missing 56.
    expect(fitColumns(layout, 1000)).toEqual({ leftW: 272, rightW: 372 })
    expect(fitColumns(layout, 1200)).toEqual({ leftW: 300, rightW: 400 })
    // Only 144 px would remain here, so both stop at their least width even though the row is then
    // too narrow.
    expect(fitColumns(layout, 500)).toEqual({ leftW: 220, rightW: 220 })
  })

  test('stop at each other', () => {
    // What is left beside two gutters of 8, the middle's least width and the right column. Without
    // the inspector, one gutter and that column drop out of the sum.
    expect(columnWidth(5000, widestColumn(defaultLayout(), 'left', 1264))).toBe(1264 - 16 - 340 - 320)
    expect(columnWidth(5000, widestColumn(layoutWithout('inspector'), 'left', 1264))).toBe(1264 - 8 - 340)
    expect(columnWidth(-5, widestColumn(defaultLayout(), 'right', 1264))).toBe(220)
    expect([10, 300, 900].map(wanted => topHeight(wanted, 640))).toEqual([220, 300, 482])
  })
})
