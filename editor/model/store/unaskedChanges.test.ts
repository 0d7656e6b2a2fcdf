/*
 * Checks that an edit leaves the looks and sound of clips as they were, apart from what it is
 * there to change. Each seed builds a composition full of random values and keyframes, then runs
 * the edits one after another on clips picked at random. The values of the clips are sampled
 * before an edit and compared afterwards, through the heirs the edit names; clips it does not name
 * must still look like themselves. A gesture is opened before an edit and cancelled after the
 * checks, so that edits do not build on each other.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { seededRandom } from '../fx/random'
import { clipEndMs } from '../media'
import { times } from '../numbers'
import type { CompositionStore } from '../store'
import type { EditorClip } from '../types'
import { RandomEdits } from '../testing/randomEdits'
import { compWith, linkedPair } from '../testing/sampleComp'
import { differencesOf, shownValues, type ShownValues } from '../testing/shownValues'

// The last ones have found faults.
const SEEDS = [...times(8, i => i + 1), 13, 15, 25, 29, 43, 56]

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined) // repaired overlaps
})

/** A clip that shows what another one showed, all of it or from a moment on. */
interface Heir {
  id: string | undefined
  /**
   * The clip whose earlier looks are expected. Left out, the heir is compared with its own former
   * self.
   */
  of?: string
  /**
   * The moment of the former clip that now lies at the start of the heir. It is negative when the
   * start was pulled outwards.
   */
  fromMs?: number
  /** What the edit is there to change. */
  except?: readonly (keyof ShownValues)[]
  /**
   * When given, this decides alone and `except` is not looked at.
   */
  only?: readonly (keyof ShownValues)[]
}

type Pick = <T>(values: readonly T[]) => T
type Edit = (comp: CompositionStore, clip: EditorClip, pick: Pick) => Heir[]

const PLACE = ['place'] as const
/** Entrances and exits go with the edges of their clip, and a camera motion with its length. */
const EDGES = ['ramps', 'place'] as const
const SOUND = ['volume', 'eq'] as const

const idsOn = (comp: CompositionStore, trackId: string) => comp.clipsOf(trackId).map(({ id }) => id)

const edits: Record<string, Edit> = {
  'to another layer'(comp, clip, pick) {
    const kind = comp.trackKindOf(clip.trackId)
    const tracks = comp.composition.tracks.filter(track => track.kind === kind && track.id !== clip.trackId)
    // Without another layer of the same kind nothing is edited, and the clips are still compared
    // with themselves.
    if (tracks.length === 0) return []
    const track = pick(tracks)
    comp.moveClipToTrack(clip.id, track.id, pick([0, 1500, 90_000]))
    // The main layer needs pictures that fill the frame, so the place may change there. Whether a
    // clip is on may differ from layer to layer.
    return [{ id: clip.id, except: [...(track.isMain ? PLACE : []), 'isOn'] }]
  },
  'to a new layer'(comp, clip, pick) {
    comp.moveClipToNewLayer(clip.id, pick(['above', 'below']), clip.startMs)
    return [{ id: clip.id, except: ['isOn'] }]
  },
  'over others'(comp, clip, pick) {
    // Starts the clip 300 ms into a randomly picked one, possibly itself. No value is excepted,
    // because looks are compared by time within the clip and not by position on the timeline.
    comp.moveClip(clip.id, pick(comp.composition.clips).startMs + 300)
    return [{ id: clip.id }]
  },
  copied(comp, clip, pick) {
    comp.selectClip(clip.id)
    comp.copySelection()
    const originals = comp.selectedClipIds.flatMap(id => comp.linkedSetOf(id))
    // Puts the originals in the order of the composition and drops ids that linked sets name
    // twice. The pasted copies are matched to them by index below.
    const all = comp.composition.clips.map(({ id }) => id).filter(id => originals.includes(id))
    const copies = comp.pasteClips(pick([0, 2000, 90_000]))
    return [...all.map(id => ({ id })), ...copies.map((id, i) => ({ id, of: all[i] }))]
  },
  'copied with its layer'(comp, clip) {
    // Read before the layer is duplicated; the index then pairs each copy with its original.
    const originals = idsOn(comp, clip.trackId)
    const copy = comp.duplicateTrack(clip.trackId)
    return copy ? idsOn(comp, copy.id).map((id, i) => ({ id, of: originals[i] })) : []
  },
  split(comp, clip) {
    const halfMs = Math.round(clip.durationMs / 2)
    const right = comp.splitAtPlayhead(clip.startMs + halfMs, clip.id)
    // The right half starts at `halfMs` of the former clip. If no split was made there is no
    // special heir to name.
    return right ? [{ id: clip.id }, { id: right.id, of: clip.id, fromMs: halfMs }] : []
  },
  'trimmed at its start'(comp, clip, pick) {
    const members = comp.linkedSetOf(clip.id).flatMap(id => comp.clipById(id) ?? [])
    // Copied before the trim, because trimming writes the new `durationMs` into the same clip
    // objects. A member that goes from 3000 to 2100 then has lost 900 at its front, and one that
    // grows by 700 gets -700.
    const lengths = members.map(({ durationMs }) => durationMs)
    comp.trimLinked(clip.id, 'start', pick([200, 900, -700]))
    return members.map(({ id, durationMs }, i) => ({
      id,
      fromMs: (lengths[i] ?? 0) - durationMs,
      except: EDGES,
    }))
  },
  'trimmed at its end'(comp, clip, pick) {
    comp.trimLinked(clip.id, 'end', pick([-200, -900, 700]))
    return comp.linkedSetOf(clip.id).map(id => ({ id, except: EDGES }))
  },
  'without its sound'(comp, clip) {
    const sound = comp.detachAudio(clip.id)
    if (!sound) return []
    // The clip gives up its volume and equalizer to the new sound clip, which is held to those
    // values together with its source and whether it is on.
    return [
      { id: clip.id, except: SOUND },
      { id: sound.id, of: clip.id, only: [...SOUND, 'source', 'isOn'] },
    ]
  },
  'given another length'(comp, clip, pick) {
    const durationMs = clip.durationMs - pick([200, 400])
    // The start stays, so moments keep their distance from it, and those behind the new end are
    // left out of the comparison.
    comp.retimeClips([{ clipId: clip.id, startMs: clip.startMs, durationMs }])
    return comp.linkedSetOf(clip.id).map(id => ({ id, except: EDGES }))
  },
  'beside new ones'(comp, clip, pick) {
    const atMs = clip.startMs + pick([0, 400])
    const { orgFileId = 'new', srcUrl = '' } = clip
    comp.addFileClip('M', { orgFileId, srcUrl, mimeType: 'video/mp4', durationMs: 900 }, atMs)
    for (const added of [comp.addTextClip('title', atMs), comp.addShapeClip('rect', atMs)]) {
      if (!added) continue
      // The new clips have no former looks to compare with, so they are checked here: switched on,
      // and exactly at the time asked for.
      expect(shownValues(comp, added, atMs).isOn).toBe(true)
      expect(added.startMs).toBe(atMs)
    }
    return [{ id: clip.id }]
  },
  'free of what it was linked to'(comp, clip) {
    comp.detachLink(clip.id)
    return [{ id: clip.id }]
  },
  'without gaps'(comp, clip) {
    // Closing gaps may move clips, which does not count as a change because samples are tied to
    // the start of a clip.
    comp.setSnapMode(true)
    return [{ id: clip.id }]
  },
  'back in its place'(comp, clip) {
    comp.resetClipPlace(clip.id)
    return [{ id: clip.id, except: PLACE }]
  },
}

/** What a clip shows at moments of its own, from its start. */
function looksOf(comp: CompositionStore, clip: EditorClip) {
  // Shares of the length that stay off both ends. A clip of 3000 ms is sampled at 60, 630, 1320,
  // 2040 and 2910.
  const times = [0.02, 0.21, 0.44, 0.68, 0.97].map(part => Math.round(part * clip.durationMs))
  return new Map(times.map(clipMs => [clipMs, shownValues(comp, clip, clip.startMs + clipMs)]))
}

/** A picture of the main layer that leaves a part of the frame empty would do so only on the stage. */
const isFrameFull = (comp: CompositionStore, clip: EditorClip) =>
  [...looksOf(comp, clip).values()].every(({ place }) => 'scale' in place && place.scale >= 1)

function without<T extends object>(values: T, { except = [], only }: Heir): Partial<T> {
  const isWanted = (key: string) => (only ? only.includes(key as never) : !except.includes(key as never))
  return Object.fromEntries(Object.entries(values).filter(([key]) => isWanted(key))) as Partial<T>
}

/** Gives every second clip or so a movement of everything that can move. */
function animate(comp: CompositionStore, random: () => number): void {
  // Runs over a copy of the list, so edits to the composition cannot disturb the loop.
  for (const { id, startMs, durationMs } of [...comp.composition.clips]) {
    for (const part of random() < 0.5 ? [0.1, 0.5, 0.9] : []) {
      const atMs = startMs + part * durationMs
      const [one, two] = [random(), random()]
      const eq = { bands: [{ hz: 60, gainDb: 12 * one }] }
      comp.addKeyframe(id, atMs)
      // The scale runs from 0.3 to just under 2.3, so some values would leave a part of the frame
      // empty if the main layer took them as they are.
      comp.updateKeyframeAt(id, atMs, { scale: 0.3 + 2 * one, rotateDeg: 90 * two, opacity: one })
      if (random() < 0.5) comp.updateKeyframeAt(id, atMs, { volume: two, eq })
      for (const channel of ['size', 'zoom', 'volume'])
        if (random() < 0.3) comp.setPropertyEasing(id, part * durationMs, channel, 'ease-in')
    }
  }
}

function sample(seed: number): CompositionStore {
  const comp = compWith(
    [
      ...linkedPair('1', 0, 3000, 800),
      { id: 'M2', startMs: 3000, durationMs: 2500, inMs: 900 },
      { id: 'V1', startMs: 1000, durationMs: 2500, transform: { xPct: 70, yPct: 30, scale: 0.5 } },
      { id: 'V2', startMs: 5000, durationMs: 2000, inMs: 1000 },
      { id: 'B1', startMs: 500, durationMs: 6000 },
      { id: 'T1', startMs: 0, durationMs: 3000 },
    ],
    { snapMode: seed % 3 === 0 },
  )
  const random = new RandomEdits(comp, seed)
  // Lets through edits of values by the start of their names, so the sample is mostly restyled and
  // not rearranged.
  const values = /^(set|add(Keyframe|Fx|Effect)|update(Keyframe|Clip|Text)|apply|toggleTrack|recordKeyf)/
  for (let i = 0; i < 150; i++) random.next(name => values.test(name) && name !== 'setShelf')
  // Takes a fresh generator with the same seed, so the movement drawn does not depend on how many
  // numbers the random edits used up.
  animate(comp, seededRandom(seed))
  return comp
}

type Looks = ReadonlyMap<string, ReturnType<typeof looksOf>>

/** Where a clip differs from what it is to show, as that was before the edit. */
function differencesIn(comp: CompositionStore, heir: Heir, before: Looks): string[] {
  const { id = '', of = id, fromMs = 0 } = heir
  const clip = comp.clipById(id)
  // A clip the edit removed has nothing to show and counts as unchanged.
  if (!clip) return []
  return [...(before.get(of) ?? [])].flatMap(([clipMs, look]) => {
    // Carries a moment of the former clip over to the heir. After a clip of 2500 ms is split at
    // 1250, its sample at 1700 is looked for 450 ms into the right half.
    const atMs = clip.startMs + clipMs - fromMs
    // Moments the heir does not cover, such as those cut away by a trim, are skipped. The end
    // itself is no longer part of the clip.
    if (atMs < clip.startMs || atMs >= clipEndMs(clip)) return []
    const shown = shownValues(comp, clip, atMs)
    return differencesOf(without(shown, heir), without(look, heir), `${id} at ${clipMs}`)
  })
}

test.each(SEEDS)('an edit changes nothing but what it is for, seed %i', seed => {
  const comp = sample(seed)
  const random = seededRandom(seed)
  // The edits of a seed share one generator, so adding an edit or another draw changes what the
  // later ones pick.
  const pick: Pick = values => values[Math.floor(random() * values.length)] as never
  for (const [name, edit] of Object.entries(edits)) {
    const clip = pick(comp.composition.clips)
    const before: Looks = new Map(comp.composition.clips.map(one => [one.id, looksOf(comp, one)]))
    comp.beginGesture()
    const heirs = edit(comp, clip, pick)
    // Clips the edit does not answer for are the real point of the test: they are compared with no
    // exceptions.
    const others = [...before.keys()].filter(id => !heirs.some(heir => heir.id === id))
    const changes = [...heirs, ...others.map(id => ({ id }))].flatMap(heir =>
      differencesIn(comp, heir, before),
    )
    expect(changes, `${clip.id} ${name}`).toEqual([])
    // Holds for the whole main layer after each edit, also where an heir was allowed a new place.
    expect(comp.clipsOf('M').filter(one => !isFrameFull(comp, one))).toEqual([])
    comp.cancelGesture()
  }
})
