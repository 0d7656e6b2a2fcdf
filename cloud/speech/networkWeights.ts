import { readFileSync } from 'node:fs'

/** The tables of numbers that a network has learned, by their names. */
export type Weights = ReadonlyMap<string, Float32Array>

/** Numbers under which the file format keeps what we look for. */
const graphOfModel = 7
const nodeOfGraph = 1
const attributeOfNode = 5
const attribute = { name: 1, tensor: 5, graph: 6 }
const tensor = { name: 8, values: 9 }

/** Reads the weights from an ONNX file that holds a network for each of two sample rates: those of `branch`. */
export function readWeights(path: string, branch: 'then_branch' | 'else_branch'): Weights {
  const weights = new Map<string, Float32Array>()
  const attributesIn = (graph: Buffer) =>
    partsOf(graph, nodeOfGraph).flatMap(node => partsOf(node, attributeOfNode))
  for (const model of partsOf(readFileSync(path), graphOfModel)) {
    for (const choice of attributesIn(model)) {
      if (textOf(choice, attribute.name) !== branch) continue
      const constants = partsOf(choice, attribute.graph).flatMap(attributesIn)
      for (const constant of constants.flatMap(value => partsOf(value, attribute.tensor))) {
        const bytes = partsOf(constant, tensor.values)[0]
        if (bytes) weights.set(textOf(constant, tensor.name), floatsOf(bytes))
      }
    }
  }
  return weights
}

const textOf = (record: Buffer, field: number) => String(partsOf(record, field)[0] ?? '')

const floatsOf = (bytes: Buffer) => new Float32Array(new Uint8Array(bytes).buffer)

/** All parts of a record that stand under a number, in the encoding of protocol buffers. */
function partsOf(record: Buffer, wanted: number): Buffer[] {
  const parts: Buffer[] = []
  let at = 0
  function number(): number {
    let value = 0
    for (let factor = 1; ; factor *= 128) {
      const byte = record[at++] ?? 0
      value += (byte & 127) * factor
      if (byte < 128) return value
    }
  }
  while (at < record.length) {
    const key = number()
    const kind = key & 7
    if (kind === 0) number()
    else {
      const length = kind === 2 ? number() : kind === 1 ? 8 : 4
      if (key >> 3 === wanted) parts.push(record.subarray(at, at + length))
      at += length
    }
  }
  return parts
}
