import { beforeEach, expect, test, vi } from 'vitest'
import { seededRandom } from '../../model/fx/random'
import { createCompositionStore, type CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { rehearseMove, rehearseTrim, type ClipPreviews } from './rehearsal'

const LAYERS = ['overlay', 'main', 'sound', 'music'] as const

/** A film with linked sound, loose overlays and music, all at random places. */
function randomProject(random: () => number): CompositionStore {
  const comp = createCompositionStore()
  const clips: Partial<EditorClip>[] = []
  const cursors = new Map<string, number>()
  const add = (trackId: string, startMs: number, durationMs: number, more: Partial<EditorClip> = {}) => {
    const mimeType = trackId === 'sound' || trackId === 'music' ? 'audio/mpeg' : 'video/mp4'
    const inMs = Math.round(random() * 1500)
    clips.push({
      id: `${trackId}-${clips.length}`,
      trackId,
      sourceType: 'file',
      orgFileId: 'film',
      mimeType,
      startMs,
      durationMs,
      inMs,
      srcDurationMs: inMs + durationMs + Math.round(random() * 2000),
      volume: 1,
      muted: false,
      opacity: 1,
      transitionAfter: null,
      ...more,
    })
    cursors.set(trackId, startMs + durationMs)
  }
  for (let i = 0; i < 6; i++) {
    const startMs = cursors.get('main') ?? 0
    const durationMs = 500 + Math.round(random() * 3000)
    const linkGroupId = random() < 0.6 ? `link-${i}` : undefined
    add('main', startMs, durationMs, { linkGroupId })
    if (linkGroupId) add('sound', startMs, durationMs, { linkGroupId })
    add(
      'overlay',
      (cursors.get('overlay') ?? 0) + Math.round(random() * 1500),
      400 + Math.round(random() * 1500),
    )
    add('music', (cursors.get('music') ?? 0) + Math.round(random() * 900), 400 + Math.round(random() * 2500))
  }
  const tracks = LAYERS.map(id => ({
    id,
    label: id,
    isMain: id === 'main',
    kind: id === 'sound' || id === 'music' ? 'audio' : 'video',
  }))
  comp.loadComposition({ width: 1920, height: 1080, fps: 30, snapMode: random() < 0.7, tracks, clips })
  return comp
}

const placeOf = ({ startMs, durationMs }: { startMs: number; durationMs: number }) => [
  Math.round(startMs),
  Math.round(durationMs),
]

function places(comp: CompositionStore, previews: ClipPreviews = new Map()) {
  return Object.fromEntries(
    comp.composition.clips.map(clip => [clip.id, placeOf(previews.get(clip.id) ?? clip)]),
  )
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue() // the store tells of overlaps that it repairs
})

test('what a moving clip shows is where it lands, wherever it is dropped', () => {
  for (let seed = 1; seed <= 120; seed++) {
    const random = seededRandom(seed)
    const comp = randomProject(random)
    const clip = comp.composition.clips[Math.floor(random() * comp.composition.clips.length)]
    if (!clip) continue
    const sameKind = comp.trackKindOf(clip.trackId) === 'audio' ? ['sound', 'music'] : ['overlay', 'main']
    const other = sameKind.find(id => id !== clip.trackId) ?? null
    const plan = comp.planDragMove(comp.linkedSetOf(clip.id), clip.id, (random() - 0.4) * 12_000, {
      targetTrackId: random() < 0.4 ? other : null,
      magnetTrackId: comp.composition.snapMode ? 'main' : null,
      pushNeighbors: true,
      displaceMinMs: 900,
    })
    const shown = places(comp, rehearseMove(comp, plan))
    comp.commitDragPlan(plan)
    expect(places(comp), `seed ${seed}`).toEqual(shown)
  }
})

test('what a trim shows is what the clip and its linked sound become', () => {
  for (let seed = 1; seed <= 120; seed++) {
    const random = seededRandom(seed)
    const comp = randomProject(random)
    const clip = comp.composition.clips[Math.floor(random() * comp.composition.clips.length)]
    if (!clip) continue
    const edge = random() < 0.5 ? 'start' : 'end'
    const deltaMs = (random() - 0.5) * 5000
    const before = comp.snapshotForSave()
    const previews = rehearseTrim(comp, clip, edge, deltaMs)
    expect(comp.snapshotForSave()).toEqual(before)
    const shown = places(comp, previews)
    comp.trimLinked(clip.id, edge, deltaMs)
    const lengths = (all: typeof shown) => Object.entries(all).map(([id, [, length]]) => [id, length])
    expect(lengths(places(comp)), `seed ${seed}`).toEqual(lengths(shown))
    // A trimmed start on the magnetic track stays under the pointer until the release.
    const closesUp = comp.composition.snapMode && edge === 'start'
    if (!closesUp) expect(places(comp), `seed ${seed}`).toEqual(shown)
    comp.undo()
  }
})
