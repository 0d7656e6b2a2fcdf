/** Samples in a hundredth of a second. */
export const frameSamples = 160

/** In hundredths of a second from the start of the sound. */
export interface Stretch {
  from: number
  to: number
}

const spokenFrom = 0.5
/** Once somebody speaks, lower likelihoods count as well: in noise, words are less sure than pauses. */
const spokenOnFrom = 0.1
/** A shorter silence belongs to the speech around it. */
const shortestGap = 25
/** Even “no” takes longer; what is shorter is a click, or a note that sounds like a voice for a moment. */
const shortestWord = 15
/** Soft consonants at the edges of words are heard by their loudness alone, up to this far. */
const longestEdge = 30
const edgeAboveFloorDb = 8

/** Where somebody speaks. */
export function speechStretches(samples: Int16Array, activity: Float32Array): Stretch[] {
  const levels = levelsOf(samples, activity.length)
  const floor = levels.toSorted()[Math.floor(levels.length / 10)] ?? 0
  const isSounding = (frame: number) => (levels[frame] ?? 0) > floor + edgeAboveFloorDb
  const isSpoken = (frame: number) => (activity[frame] ?? 0) >= spokenOnFrom

  const words = joined(voicedRuns(activity)).filter(({ from, to }) => to - from >= shortestWord)
  const whole = words.map(({ from, to }) => {
    while (isSpoken(from - 1)) from--
    while (isSpoken(to)) to++
    const earliest = Math.max(0, from - longestEdge)
    const latest = Math.min(activity.length, to + longestEdge)
    while (from > earliest && isSounding(from - 1)) from--
    while (to < latest && isSounding(to)) to++
    return { from, to }
  })
  return joined(whole)
}

/** Stretches in the order in which they begin, without the short silences between them. */
export function joined(stretches: readonly Stretch[]): Stretch[] {
  const long: Stretch[] = []
  for (const { from, to } of stretches) {
    const last = long.at(-1)
    if (last && from - last.to < shortestGap) last.to = Math.max(last.to, to)
    else long.push({ from, to })
  }
  return long
}

function voicedRuns(activity: Float32Array): Stretch[] {
  const runs: Stretch[] = []
  activity.forEach((likelihood, frame) => {
    if (likelihood < spokenFrom) return
    const last = runs.at(-1)
    if (last?.to === frame) last.to++
    else runs.push({ from: frame, to: frame + 1 })
  })
  return runs
}

/** Loudness in decibels above the smallest sample. */
export function levelsOf(samples: Int16Array, frames: number): Float32Array {
  return Float32Array.from({ length: frames }, (_, frame) => {
    let power = 0
    for (let at = frame * frameSamples; at < (frame + 1) * frameSamples; at++)
      power += (samples[at] ?? 0) ** 2
    return 10 * Math.log10(power / frameSamples + 1)
  })
}

const wantedPart = 800
const longestPart = 2000
/** Recognition needs a little quiet around the words. */
const margin = 20

/** Joins speech to parts that are recognised by themselves: long enough to make sense, cut where nobody speaks. */
export function partsToRecognise(stretches: readonly Stretch[], activity: Float32Array): Stretch[] {
  const parts: Stretch[] = []
  for (const { from, to } of stretches.flatMap(stretch => shortened(stretch, activity))) {
    const last = parts.at(-1)
    const isJoined = last && last.to - last.from < wantedPart && to - last.from < longestPart
    // Over a long silence nothing is said, and the engine would hear words in it.
    if (isJoined && from - last.to < 2 * shortestGap) last.to = to
    else parts.push({ from, to })
  }
  return parts.map(({ from, to }, index) => ({
    from: Math.max(from - margin, parts[index - 1]?.to ?? 0),
    to: Math.min(to + margin, parts[index + 1]?.from ?? activity.length),
  }))
}

/** Speech without a pause is cut where it comes nearest to one. */
function shortened({ from, to }: Stretch, activity: Float32Array): Stretch[] {
  if (to - from <= longestPart) return [{ from, to }]
  const earliest = from + longestPart / 2
  let cut = earliest
  let least = Infinity
  for (let frame = earliest; frame < from + longestPart; frame++) {
    const voiced = activity.subarray(frame - 5, frame + 5).reduce((sum, likelihood) => sum + likelihood, 0)
    if (voiced < least) [cut, least] = [frame, voiced]
  }
  return [{ from, to: cut }, ...shortened({ from: cut, to }, activity)]
}
