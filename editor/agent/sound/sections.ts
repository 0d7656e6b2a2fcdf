/** A stretch of a track that is about equally loud. */
export interface Section {
  startMs: number
  endMs: number
  energy: 'low' | 'medium' | 'high'
}

/** Louder and quieter passages last at least this long; what is shorter belongs to its surroundings. */
const SHORTEST_MS = 4000
const WINDOW_MS = 1000

/** Finds where a track changes its energy: the quiet intro, the drop, the break. */
export function findSections(loudness: ArrayLike<number>, hopMs: number): Section[] {
  const framesPerWindow = Math.round(WINDOW_MS / hopMs)
  const levels: number[] = []
  for (let from = 0; from < loudness.length; from += framesPerWindow) {
    const to = Math.min(loudness.length, from + framesPerWindow)
    let sum = 0
    for (let i = from; i < to; i++) sum += loudness[i] ?? 0
    levels.push(sum / (to - from))
  }
  const loudest = Math.max(...levels)
  const lengthMs = loudness.length * hopMs
  const smooth = levels.map((_, i) => {
    const near = levels.slice(Math.max(0, i - 1), i + 2)
    return near.reduce((sum, level) => sum + level, 0) / near.length
  })
  const sections: Section[] = smooth.map((level, i) => ({
    startMs: i * WINDOW_MS,
    endMs: Math.min(lengthMs, (i + 1) * WINDOW_MS),
    energy: energyOf(level / (loudest || 1)),
  }))
  return joinShort(joinEqual(sections))
}

function energyOf(share: number): Section['energy'] {
  if (share < 0.35) return 'low'
  return share < 0.7 ? 'medium' : 'high'
}

function joinEqual(sections: readonly Section[]): Section[] {
  const joined: Section[] = []
  for (const section of sections) {
    const last = joined.at(-1)
    if (last?.energy === section.energy) last.endMs = section.endMs
    else joined.push({ ...section })
  }
  return joined
}

/** Gives the shortest passage to the one before it, or after it at the start, until none is too short. */
function joinShort(sections: readonly Section[]): Section[] {
  const lengths = sections.map(({ startMs, endMs }) => endMs - startMs)
  const shortest = lengths.indexOf(Math.min(...lengths))
  if (sections.length < 2 || (lengths[shortest] ?? 0) >= SHORTEST_MS) return [...sections]
  const { energy } = sections[shortest === 0 ? 1 : shortest - 1] ?? { energy: 'medium' }
  return joinShort(
    joinEqual(sections.map((section, i) => (i === shortest ? { ...section, energy } : section))),
  )
}
