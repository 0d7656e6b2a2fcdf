import type { CaptionSegment, CaptionSets } from './store/captionSegments'
import type { EditorClip, EditorComposition } from './types'

/** As it was stored, perhaps by strangers: any part may be missing or something else. */
type Stored<T> = { readonly [Key in keyof T]?: unknown }

const dayMs = 24 * 3_600_000
const mostEntries = 2_000_000

/** The most of each thing with which a project still opens in a few seconds. Real ones stay far below. */
const measures: { most: number; what: string; of(composition: Stored<EditorComposition>): number }[] = [
  { most: mostEntries, what: 'entries in all', of: entriesIn }, // first: the others go through them one by one
  { most: 20_000, what: 'clips', of: ({ clips }) => listed(clips).length },
  { most: 500, what: 'layers', of: ({ tracks }) => listed(tracks).length },
  { most: 16_384, what: 'pixels a side', of: ({ width, height }) => Math.max(amount(width), amount(height)) },
  { most: 240, what: 'frames a second', of: ({ fps }) => amount(fps) },
  { most: 7, what: 'days', of: ({ clips }) => largest(clipsIn(clips), furthestMs) / dayMs },
  { most: 30_000, what: 'keyframes and effects', of: ({ clips }) => sum(clipsIn(clips), movements) },
  { most: 200, what: 'caption languages', of: ({ captions }) => languagesIn(captions).length },
  { most: 100_000, what: 'letters at one moment', of: ({ clips }) => lettersAtOnce(clipsIn(clips)) },
]

/**
 * Why a stored project can't be opened, as a text for people; null when it can. One out of all measure would freeze
 * the window, so ask before anything else looks at it.
 */
export function beyondMeasure(composition: unknown): string | null {
  const stored = fieldsOf<EditorComposition>(composition)
  const reason = excessOf(stored)
  if (reason) return reason
  // Any language of the captions may come to be the one on the timeline.
  for (const clips of languagesIn(stored.captions)) {
    const reasonThere = excessOf({ clips })
    if (reasonThere) return reasonThere
  }
  return null
}

function excessOf(stored: Stored<EditorComposition>): string | null {
  for (const { most, what, of } of measures) {
    const found = of(stored)
    if (found > most)
      return `This project is too large to open: it has ${shown(found)} ${what}, and ${shown(most)} are the most.`
  }
  return null
}

const shown = (count: number): string =>
  count < 1e9 ? Math.ceil(count).toLocaleString('en') : 'more than a billion'

const furthestMs = ({ startMs, durationMs, inMs }: Stored<EditorClip>): number =>
  Math.abs(amount(startMs)) + Math.abs(amount(durationMs)) + Math.abs(amount(inMs))

const movements = ({ keyframes, fx }: Stored<EditorClip>): number =>
  listed(keyframes).length + listed(fx).length

/** Texts that are shown together are laid out together. */
function lettersAtOnce(clips: readonly Stored<EditorClip>[]): number {
  const changes = clips.flatMap(({ text, startMs, durationMs }) => {
    const { content } = fieldsOf<{ content: string }>(text)
    const letters = typeof content === 'string' ? content.length : 0
    const atMs = amount(startMs)
    return letters === 0
      ? []
      : [
          { atMs, letters },
          { atMs: atMs + amount(durationMs), letters: -letters },
        ]
  })
  changes.sort((a, b) => a.atMs - b.atMs || a.letters - b.letters)
  let now = 0
  return largest(changes, ({ letters }) => (now += letters))
}

/** The captions that each language would put on the timeline. */
const languagesIn = (captions: unknown): Stored<EditorClip>[][] =>
  Object.values(fieldsOf(fieldsOf<CaptionSets>(captions).byLang)).map(lines =>
    listed(lines)
      .map(fieldsOf<CaptionSegment>)
      .map(({ text, startMs, endMs }) => ({
        startMs,
        durationMs: amount(endMs) - amount(startMs),
        text: { content: text },
      })),
  )

/** Values at any depth, counted as far as it matters. */
function entriesIn(stored: unknown): number {
  const waiting = [stored]
  let count = 0
  while (waiting.length > 0 && count <= mostEntries) {
    for (const value of Object.values(fieldsOf(waiting.pop()))) {
      count++
      if (typeof value === 'object') waiting.push(value)
    }
  }
  return count
}

const fieldsOf = <T>(value: unknown): Stored<T> =>
  typeof value === 'object' && value !== null ? (value as Stored<T>) : {}
const listed = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const clipsIn = (value: unknown) => listed(value).map(fieldsOf<EditorClip>)
const amount = (value: unknown): number => (typeof value === 'number' ? value : 0)

const sum = <T>(items: readonly T[], of: (item: T) => number): number =>
  items.reduce((total, item) => total + of(item), 0)
const largest = <T>(items: readonly T[], of: (item: T) => number): number =>
  items.reduce((most, item) => Math.max(most, of(item)), 0)
