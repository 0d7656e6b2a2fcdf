/*
 * Builds a project of 1,000 clips, loads it into a composition store and times the store's work
 * without a browser: edits, drag plans, the values of a frame, undo. The measurements run one
 * after another on the same store, so each sees the edits of those before it. They also share one
 * counter, turn, which makes successive calls hit other clips, times or values.
 */
import { computed, nextTick } from 'vue'
import { createCompositionStore, type CompositionStore } from '../editor/model/store'
import { watchComposition } from '../editor/model/watchComposition'
import { timeMs, type Bench, type Figure } from './bench'

const LAYERS = 10
const CLIPS = 1000

/** A busy project: films with keyframes, grades and effects, sound, titles. */
function busyProject(): unknown {
  // Layers 0 and 1 hold text, 2 to 6 video and 7 to 9 sound; t6 is the main track. The calls below
  // name t4, t6 and c505 outright, so they depend on this layout.
  const tracks = Array.from({ length: LAYERS }, (_, i) => ({
    id: `t${i}`,
    kind: i < 2 ? 'text' : i < 7 ? 'video' : 'audio',
    label: `Layer ${i}`,
    isMain: i === 6,
  }))
  // Clips go round the layers, which puts 100 on each, end to end over 100 seconds: c505 is on t5
  // and starts at 50,000 ms. The extras follow from the number: c12 has keyframes and a grade but
  // no effect.
  const clips = Array.from({ length: CLIPS }, (_, i) => {
    const track = i % LAYERS
    const isText = track < 2
    const keyframes = [0, 400, 900].map(atMs => ({
      atMs,
      xPct: 50 + atMs / 100,
      yPct: 50,
      scale: 1 + atMs / 1000,
      rotateDeg: 0,
      opacity: 1,
      easing: 'ease-in-out',
    }))
    return {
      id: `c${i}`,
      trackId: `t${track}`,
      sourceType: isText ? 'text' : 'file',
      label: `Clip ${i}`,
      startMs: Math.floor(i / LAYERS) * 1000,
      durationMs: 1000,
      inMs: 0,
      volume: 1,
      muted: false,
      opacity: 1,
      ...(isText
        ? { text: { content: `Words ${i}`, fontSizePct: 5, xPct: 50, yPct: 80 } }
        : {
            orgFileId: `f${i % 40}`,
            srcUrl: `https://media/${i % 40}`,
            mimeType: 'video/mp4',
            srcDurationMs: 60_000,
          }),
      ...(i % 3 === 0 && { keyframes }),
      ...(i % 4 === 0 && { color: { exposure: 0.2, contrast: 0.1, saturation: 0.1 } }),
      ...(i % 5 === 0 && { fx: [{ id: `fx${i}`, type: 'fade', startMs: 0, durationMs: 300, params: {} }] }),
    }
  })
  return { width: 1920, height: 1080, fps: 30, snapMode: true, tracks, clips }
}

/** What the stage reads of every clip that is seen or heard at a time. */
function frameValues(comp: CompositionStore, atMs: number): unknown[] {
  // The end is exclusive: at 1,000 ms the clip that starts there counts, the one that ends there
  // does not.
  return comp.composition.tracks.flatMap(track =>
    comp
      .clipsOf(track.id)
      .filter(clip => clip.startMs <= atMs && clip.startMs + clip.durationMs > atMs)
      .map(clip => [
        comp.transformAtPlayhead(clip, atMs),
        comp.fillAtPlayhead(clip, atMs),
        comp.gradeAtPlayhead(clip, atMs),
        comp.volumeAtPlayhead(clip, atMs),
        comp.layerEffectsAtPlayhead(clip, atMs),
      ]),
  )
}

async function figure(name: string, budget: number, times: number, work: () => unknown): Promise<Figure> {
  return { name, value: (await timeMs(times, work)).median, unit: 'ms', budget }
}

async function run(): Promise<Figure[]> {
  const stored = busyProject()
  const comp = createCompositionStore()
  const load = await figure('load 1,000 clips', 100, 20, () => comp.loadComposition(stored))

  let turn = 0
  const edit = await figure('edit with its undo step, 1,000 clips', 5, 200, () => {
    // 7 shares no factor with 1,000, so 1,000 turns pass before a clip comes up again. turn has
    // already grown when the opacity is worked out: the first call gives c0 an opacity of 1 / 50 =
    // 0.02.
    const id = `c${(turn++ * 7) % CLIPS}`
    comp.updateClip(id, { opacity: (turn % 50) / 50 })
    return comp.durationMs + comp.clipsOf('t6').length
  })
  // The open editor notices changes at any depth in order to save them.
  let changes = 0
  const stopSaving = watchComposition(comp.composition, () => (changes += 1))
  const watched = await figure('the same while the project is being watched', 5, 200, async () => {
    comp.updateClip(`c${(turn++ * 7) % CLIPS}`, { opacity: (turn % 50) / 50 })
    // Vue runs queued watchers once for a whole tick; waiting here gives each edit a tick of its
    // own.
    await nextTick()
  })
  if (changes < 200) throw new Error(`Only ${changes} changes were noticed`)
  stopSaving()
  const asText = await timeMs(50, () => JSON.stringify(comp.composition))

  const drag = await figure('plan a drag', 1, 300, () => {
    const options = { snapEnabled: true, snapTolMs: 100, pushNeighbors: true, displaceMinMs: 200 }
    return comp.planDragMove(['c505'], 'c505', (turn++ % 40) * 350, { ...options, targetTrackId: 't4' })
  })
  const reorder = await figure('plan a drag on the magnetic track', 1, 300, () =>
    comp.planDragMove(['c506'], 'c506', (turn++ % 40) * 350, { magnetTrackId: 't6' }),
  )
  const frame = await figure('values of one frame', 0.5, 500, () =>
    frameValues(comp, (turn++ * 331) % 100_000),
  )
  // c5, c15 and so on to c295: 30 neighbours on t5.
  const many = Array.from({ length: 30 }, (_, i) => `c${i * 10 + 5}`)
  const dragMany = await figure('plan a drag of 30 clips', 1, 300, () =>
    comp.planDragMove(many, 'c5', (turn++ % 40) * 350, {
      snapEnabled: true,
      snapTolMs: 100,
      pushNeighbors: true,
    }),
  )
  // As a component reads them, noting what it depends on.
  const frameNow = computed(() => frameValues(comp, 500))
  const trackedFrame = await figure('values of one frame after an edit, tracked', 2, 200, () => {
    turn += 1
    // c6 is on show at 500 ms, so its new volume makes the computed value stale. Without a change
    // that it depends on, only the cached result would be read.
    comp.updateClip('c6', { volume: (turn % 50) / 50 }, { snapshot: false })
    return frameNow.value
  })
  // Undo and redo take turns, so the calls go back and forth in the history and do not use it up.
  const undo = await figure('undo or redo', 5, 100, () => (turn++ % 2 ? comp.undo() : comp.redo()))
  return [
    load,
    { ...edit, comparedWith: { name: 'JSON text of it', value: asText.median } },
    watched,
    drag,
    dragMany,
    reorder,
    frame,
    trackedFrame,
    undo,
  ]
}

export const benches: Bench[] = [{ name: 'model', run }]
