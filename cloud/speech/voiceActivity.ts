import createRnnoise from '@echogarden/rnnoise-wasm'

/** Of each hundredth of a second, how likely somebody speaks in it (0 to 1). */
export async function voiceActivity(samples: Int16Array): Promise<Float32Array<ArrayBuffer>> {
  const engine = await createRnnoise()
  const state = engine._rnnoise_create(0)
  const frame = engine._malloc(4 * engineFrame)
  const activity = new Float32Array(Math.floor(samples.length / frameSamples))
  for (let index = 0; index < activity.length; index++) {
    writeFrame(engine.HEAPF32, frame / 4, samples, index * frameSamples)
    activity[index] = engine._rnnoise_process_frame(state, frame, frame)
  }
  engine._rnnoise_destroy(state)
  return activity
}

/** A hundredth of a second, at our rate and at the engine's, which is three times as high. */
export const frameSamples = 160
const engineFrame = 3 * frameSamples

function writeFrame(into: Float32Array, at: number, samples: Int16Array, from: number): void {
  for (let index = 0; index < frameSamples; index++) {
    const sample = samples[from + index] ?? 0
    const step = ((samples[from + index + 1] ?? sample) - sample) / 3
    for (let part = 0; part < 3; part++) into[at + 3 * index + part] = sample + part * step
  }
}
