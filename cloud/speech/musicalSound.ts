/** Samples looked at together, from one to the next by half as many; at 16,000 a second they are 64 ms. */
const frameLength = 1024
const step = frameLength / 2
const lowestHz = 300
const highestHz = 4000
const binHz = 16_000 / frameLength

/** A tone stands out from those around it by this much. */
const standsOutDb = 5
const neighbours = 10
/** Softer tones than that, beside the loudest, are noise. */
const faintDb = 50
/** A tone that keeps its pitch for some 200 ms, which a voice never does. */
const steadyFrames = 6

const leastSteady = 0.08
const mostQuiet = 0.18

/** Whether there is music and nobody speaks above it: notes hold their pitch, and only speech has so many gaps. */
export function isMusic(samples: Int16Array): boolean {
  const powers: number[] = []
  const heldFor = new Uint32Array(frameLength / 2)
  let tones = 0
  let steady = 0
  for (let from = 0; from + frameLength <= samples.length; from += step) {
    const frame = samples.subarray(from, from + frameLength)
    powers.push(frame.reduce((sum, sample) => sum + sample ** 2, 0))
    const levels = spectrumOf(frame)
    const softest = levels.reduce((loudest, level) => Math.max(loudest, level)) - faintDb
    for (let bin = Math.ceil(lowestHz / binHz); bin < highestHz / binHz; bin++) {
      const held = isTone(levels, bin, softest) ? (heldFor[bin] ?? 0) + 1 : 0
      heldFor[bin] = held
      if (held > 0) tones++
      if (held === steadyFrames) steady += steadyFrames
      else if (held > steadyFrames) steady++
    }
  }
  const mean = powers.reduce((sum, power) => sum + power, 0) / powers.length
  const quiet = powers.filter(power => power < mean / 4).length
  return steady > leastSteady * tones && quiet < mostQuiet * powers.length
}

function isTone(levels: Float32Array, bin: number, softest: number): boolean {
  const level = levels[bin] ?? 0
  if (level < softest || level < (levels[bin - 1] ?? 0) || level < (levels[bin + 1] ?? 0)) return false
  const around = levels.subarray(bin - neighbours, bin + neighbours + 1)
  return level > around.reduce((sum, other) => sum + other, 0) / around.length + standsOutDb
}

const turns = Float32Array.from({ length: frameLength }, (_, at) => (2 * Math.PI * at) / frameLength)
const cosines = turns.map(Math.cos)
const sines = turns.map(Math.sin)

/** Loudness of each frequency in decibels, by a fast Fourier transform. */
function spectrumOf(frame: Int16Array): Float32Array {
  const real = new Float32Array(frameLength)
  const imaginary = new Float32Array(frameLength)
  for (let at = 0, reversed = 0; at < frameLength; at++) {
    real[reversed] = (frame[at] ?? 0) * (0.5 - 0.5 * (cosines[at] ?? 0))
    let bit = frameLength >> 1
    for (; reversed & bit; bit >>= 1) reversed ^= bit
    reversed |= bit
  }
  for (let length = 2; length <= frameLength; length *= 2) {
    const half = length / 2
    for (let from = 0; from < frameLength; from += length) {
      for (let at = 0; at < half; at++) {
        const first = from + at
        const second = first + half
        const turn = (at * frameLength) / length
        const cosine = cosines[turn] ?? 0
        const sine = sines[turn] ?? 0
        const x = (real[second] ?? 0) * cosine + (imaginary[second] ?? 0) * sine
        const y = (imaginary[second] ?? 0) * cosine - (real[second] ?? 0) * sine
        real[second] = (real[first] ?? 0) - x
        imaginary[second] = (imaginary[first] ?? 0) - y
        real[first] = (real[first] ?? 0) + x
        imaginary[first] = (imaginary[first] ?? 0) + y
      }
    }
  }
  return real.map((value, bin) => 10 * Math.log10(value ** 2 + (imaginary[bin] ?? 0) ** 2 + 1))
}
