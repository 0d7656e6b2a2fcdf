/** Between two lines when the script names no pause. */
const breathMs = 250
/** Speech that is hurried more than this no longer sounds natural. */
const mostHurried = 1.3

interface DialogueLine {
  /** How long it takes to say. */
  spokenMs: number
  /** When it is wanted, from the start of the voice-over. */
  startMs?: number | null
  pauseAfterMs?: number | null
}

/** When each line begins: where it is wanted, and never before the one ahead of it has ended. */
export function lineStarts(lines: readonly DialogueLine[], hurry = 1): { startsMs: number[]; endMs: number } {
  let endMs = 0
  let earliestMs = 0
  const startsMs = lines.map(({ spokenMs, startMs, pauseAfterMs }) => {
    const at = Math.max(earliestMs, startMs ?? 0)
    endMs = at + spokenMs / hurry
    earliestMs = endMs + (pauseAfterMs ?? breathMs) / hurry
    return at
  })
  return { startsMs, endMs }
}

/** How much faster everybody has to speak to be done in time, within what sounds natural. */
export function hurryToFit(lines: readonly DialogueLine[], targetMs: number): number {
  const step = 0.01
  let hurry = 1
  while (hurry < mostHurried && lineStarts(lines, hurry).endMs > targetMs) hurry += step
  return Math.min(hurry, mostHurried)
}
