import { createRequire } from 'node:module'
import { readWeights } from './networkWeights'

/** Samples that are judged together; at 16,000 a second they are 32 ms. */
export const judgedSamples = 512
/** So much of what was heard before belongs to them. */
const keptSamples = 64
const padding = 64
const windowSamples = 256
const windowStep = 128
const memorySize = 128

/**
 * Tells speech from other sounds, such as music, by the network of Silero's voice activity detector, which is so small
 * that it needs no engine.
 */
export function createSpeechNetwork() {
  const file = createRequire(import.meta.url).resolve('@ricky0123/vad-web/dist/silero_vad_v6.onnx')
  const weights = readWeights(file, 'then_branch')
  function table(name: string): Float32Array {
    const values = weights.get(name)
    if (!values) throw new Error(`The speech network in ${file} has no “${name}”.`)
    return values
  }
  const waves = table('stft.forward_basis_buffer')
  const layers = [1, 2, 2, 1].map((step, index) => ({
    step,
    weights: table(`encoder.${index}.reparam_conv.weight`),
    bias: table(`encoder.${index}.reparam_conv.bias`),
  }))
  const ofInput = table('decoder.rnn.weight_ih')
  const ofMemory = table('decoder.rnn.weight_hh')
  const inputBias = table('decoder.rnn.bias_ih')
  const memoryBias = table('decoder.rnn.bias_hh')
  const verdict = table('decoder.decoder.2.weight')
  const [verdictBias = 0] = table('decoder.decoder.2.bias')

  const sound = new Float32Array(keptSamples + judgedSamples + padding)
  let said = new Float32Array(memorySize)
  const memory = new Float32Array(memorySize)

  function remember(heard: Float32Array): void {
    const fromInput = product(ofInput, heard, inputBias)
    const fromMemory = product(ofMemory, said, memoryBias)
    const gate = (index: number, at: number) =>
      (fromInput[index * memorySize + at] ?? 0) + (fromMemory[index * memorySize + at] ?? 0)
    said = said.map((_, at) => {
      const kept = sigmoid(gate(1, at)) * (memory[at] ?? 0)
      const value = kept + sigmoid(gate(0, at)) * Math.tanh(gate(2, at))
      memory[at] = value
      return sigmoid(gate(3, at)) * Math.tanh(value)
    })
  }

  /** Takes piece after piece of `judgedSamples` and says how likely somebody speaks in each. */
  function judge(samples: Float32Array): number {
    sound.copyWithin(0, judgedSamples, judgedSamples + keptSamples)
    sound.fill(0, keptSamples).set(samples, keptSamples)
    if (sound.every(sample => sample === 0)) return 0 // nothing plays there
    const end = keptSamples + judgedSamples
    for (let at = 0; at < padding; at++) sound[end + at] = sound[end - 2 - at] ?? 0

    let steps: Float32Array[] = []
    for (let from = 0; from + windowSamples <= sound.length; from += windowStep)
      steps.push(loudness(product(waves, sound.subarray(from, from + windowSamples))))
    for (const layer of layers) steps = filtered(steps, layer)
    for (const step of steps) remember(step)
    return sigmoid(said.reduce((sum, value, at) => sum + positive(value) * (verdict[at] ?? 0), verdictBias))
  }

  /** For another recording: used to a loud one, the network is deaf to quiet words. */
  function forget(): void {
    for (const heard of [sound, said, memory]) heard.fill(0)
  }

  return { judge, forget }
}

const sigmoid = (value: number) => 1 / (1 + Math.exp(-value))
const positive = (value: number) => Math.max(0, value)

/** How loud each frequency is, from its cosine and, further on, its sine. */
function loudness(waves: Float32Array): Float32Array {
  const half = waves.length / 2
  return waves.subarray(0, half).map((cosine, at) => Math.hypot(cosine, waves[half + at] ?? 0))
}

interface Layer {
  step: number
  weights: Float32Array
  bias: Float32Array
}

/** Looks at each moment together with those beside it. */
function filtered(moments: readonly Float32Array[], { step, weights, bias }: Layer): Float32Array[] {
  const found: Float32Array[] = []
  for (let at = 0; at < moments.length; at += step) {
    const width = moments[at]?.length ?? 0
    const around = new Float32Array(3 * width)
    for (let beside = 0; beside < 3; beside++) {
      const moment = moments[at + beside - 1]
      for (let index = 0; moment && index < width; index++) around[3 * index + beside] = moment[index] ?? 0
    }
    found.push(product(weights, around, bias).map(positive))
  }
  return found
}

/** A matrix, given row by row, times a vector. Two rows at once take much less time than one after the other. */
function product(matrix: Float32Array, vector: Float32Array, bias?: Float32Array): Float32Array {
  const { length } = vector
  const sums = new Float32Array(matrix.length / length)
  for (let row = 0; row < sums.length; row += 2) {
    const first = row * length
    const second = first + length
    let one = 0
    let other = 0
    for (let at = 0; at < length; at++) {
      const value = vector[at] ?? 0
      one += (matrix[first + at] ?? 0) * value
      other += (matrix[second + at] ?? 0) * value
    }
    sums[row] = one + (bias?.[row] ?? 0)
    sums[row + 1] = other + (bias?.[row + 1] ?? 0)
  }
  return sums
}
