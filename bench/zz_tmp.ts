/*
 * Times four steps of saving a composition of 500 clips, each on its own: taking the snapshot,
 * plain JSON, canonical JSON and mixing the text into a hash.
 */
import { createCompositionStore } from '../editor/model/store'
import { canonicalJson } from '../editor/services/project/canonicalJson'
import { mixText } from '../editor/services/project/compositionHash'
import { timeMs } from './bench'
export const benches = [{ name: 'zztmp', async run() {
  // Clips share 40 file ids, so clip 41 uses `f1` again. Keyframes, colour and effects give each
  // one nested objects to serialise.
  const clips = Array.from({ length: 500 }, (_, index) => ({
    ...{ id: `c${index}`, trackId: 'main', sourceType: 'file', label: `Clip ${index}`, mimeType: 'video/mp4' },
    ...{ orgFileId: `f${index % 40}`, startMs: index * 1000, durationMs: 1000, inMs: 0, volume: 1 },
    keyframes: [0, 400, 900].map(atMs => ({ atMs, xPct: 50 + atMs / 100, scale: 1, easing: 'ease-in-out' })),
    color: { exposure: 0.2, contrast: 0.1, saturation: 0, temperature: 0, tint: 0, highlights: 0, shadows: 0 },
    fx: [{ id: `fx${index}`, type: 'fade', startMs: 0, durationMs: 300, easing: 'linear', params: {} }],
  }))
  const comp = createCompositionStore()
  comp.loadComposition({ width: 1920, height: 1080, fps: 30, tracks: [{ id: 'main', kind: 'video', isMain: true }], clips })
  // Made once beforehand, so that the later figures leave out the cost of the steps before them.
  const snap = comp.snapshotForSave(); const text = canonicalJson(snap.composition)
  console.log(text.length)
  const f = async (name: string, w: () => unknown) => ({ name, value: (await timeMs(100, w)).median, unit: 'ms' })
  return [await f('snapshot', () => comp.snapshotForSave()), await f('json', () => JSON.stringify(snap)), await f('canonical', () => canonicalJson(snap.composition)), await f('mix', () => mixText(text))]
} }]
