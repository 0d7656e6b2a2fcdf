import type { Area, Display } from '../platform/types'
import { isRecord } from './calls'
import { displayOf, overlap, sizeKey } from './displays'

/** Where a window stood, by the kind of display it stood on. */
type RememberedBounds = Record<string, BoundsRecord>

interface BoundsRecord extends Area {
  maximized: boolean
  savedAt: number
}

const usualSize = { width: 1560, height: 980 }
const smallestSize = { width: 1100, height: 720 }
/** What the system may draw around a window, which its bounds don't tell: a title bar above, and thin edges. */
const titleBar = 36
const edge = 4
/** How much of a window below another one can be seen and grabbed. */
const step = 36

/**
 * The record of the display the person is working on, else the latest that still lies on some display, else null.
 */
export function pickStartupBounds(
  remembered: RememberedBounds,
  displays: readonly Display[],
  current: Display | undefined,
): BoundsRecord | null {
  const visible = (record: BoundsRecord | undefined) => record && isOnSomeDisplay(record, displays)
  const here = current && remembered[sizeKey(current)]
  if (here && visible(here)) return here
  const others = Object.values(remembered).filter(visible)
  return others.sort((a, b) => b.savedAt - a.savedAt)[0] ?? null
}

export function isOnSomeDisplay(area: Area, displays: readonly Display[]): boolean {
  return displays.some(({ workArea }) => {
    const { width, height } = overlap(area, workArea)
    return width > 120 && height > 80
  })
}

/** A first window: of the usual size where there is room for it, in the middle. */
export function firstBounds({ workArea }: Display): Area {
  const room = roomIn(workArea)
  const width = Math.min(usualSize.width, room.width)
  const height = Math.min(usualSize.height, room.height)
  const x = room.x + Math.round((room.width - width) / 2)
  const y = room.y + Math.round((room.height - height) / 2)
  return { x, y, width, height }
}

/** The same bounds, or larger ones when the editor would not fit and the display has the room. */
export function atLeastSmallest(area: Area, displays: readonly Display[]): Area {
  const display = displayOf(area, displays)
  if (!display) return area
  const room = roomIn(display.workArea)
  const width = Math.max(area.width, Math.min(smallestSize.width, room.width))
  const height = Math.max(area.height, Math.min(smallestSize.height, room.height))
  return width === area.width && height === area.height ? area : { ...area, width, height }
}

/** Steps aside from windows that it would hide; past the display's corner it begins anew at the other one. */
export function besideOthers(area: Area, others: readonly Area[], displays: readonly Display[]): Area {
  const workArea = displayOf(area, displays)?.workArea
  if (!workArea) return area
  const room = roomIn(workArea)
  let place = area
  for (let tries = others.length; tries > 0 && others.some(other => hides(place, other)); tries--) {
    const next = { ...place, x: place.x + step, y: place.y + step }
    const fits = next.x + next.width <= room.x + room.width && next.y + next.height <= room.y + room.height
    place = fits ? next : { ...place, x: room.x, y: room.y }
  }
  return place
}

const hides = (area: Area, other: Area) =>
  Math.max(Math.abs(area.x - other.x), Math.abs(area.y - other.y)) < step

const roomIn = ({ x, y, width, height }: Area): Area => ({
  x: x + edge,
  y: y + titleBar,
  width: width - 2 * edge,
  height: height - titleBar - edge,
})

export function rememberBounds(
  remembered: RememberedBounds,
  record: BoundsRecord,
  displays: readonly Display[],
): RememberedBounds {
  const display = displayOf(record, displays)
  return display ? { ...remembered, [sizeKey(display)]: record } : remembered
}

/** What the store holds, without records that make no sense. */
export function parseRememberedBounds(json: string | undefined): RememberedBounds {
  try {
    const records: unknown = JSON.parse(json ?? '{}')
    if (!isRecord(records)) return {}
    return Object.fromEntries(Object.entries(records).flatMap(([key, value]) => entryOf(key, value)))
  } catch {
    return {}
  }
}

function entryOf(key: string, value: unknown): [string, BoundsRecord][] {
  if (!isRecord(value)) return []
  const { x, y, width, height, maximized, savedAt } = value
  if (![x, y, width, height].every(Number.isFinite)) return []
  const record = { x, y, width, height, maximized: maximized === true, savedAt: Number(savedAt) || 0 }
  return [[key, record as BoundsRecord]]
}
