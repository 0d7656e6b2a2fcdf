/**
 * Makes synthetic drum tracks with a known tempo and first beat for the sound tests.
 */
export const SAMPLE_RATE = 8000

/** Drums at an even tempo, the first of four beats louder. */
export function drumTrack(bpm: number, seconds: number, firstBeatMs = 0): Float32Array<ArrayBuffer> {
  const samples = new Float32Array(seconds * SAMPLE_RATE)
  const beatLength = (60 / bpm) * SAMPLE_RATE
  const hitLength = 0.05 * SAMPLE_RATE
  for (let beat = 0; ; beat++) {
    // Counted from the beat number, so rounding doesn't add up over a long track; at 120 BPM beats
    // are 4000 samples apart.
    const start = Math.round((firstBeatMs / 1000) * SAMPLE_RATE + beat * beatLength)
    if (start >= samples.length) return samples
    for (let i = 0; i < hitLength && start + i < samples.length; i++) {
      const fading = 1 - i / hitLength
      samples[start + i] = (beat % 4 === 0 ? 1 : 0.6) * fading * Math.sin(i * 0.4)
    }
  }
}
