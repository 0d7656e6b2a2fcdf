import type { ChunkContext } from './chunkContext'

/** The frames of a chunk in which something shows; null when there is none. */
export function shownFrames(
  { grid, span }: ChunkContext,
  { startMs, ...rest }: { startMs: number } & ({ durationMs: number } | { endMs: number }),
): { first: number; frames: number } | null {
  const endMs = 'endMs' in rest ? rest.endMs : startMs + rest.durationMs
  const first = Math.max(grid.frameAt(startMs), span.from)
  const frames = Math.min(grid.frameAt(endMs), span.to) - first
  return frames > 0 ? { first, frames } : null
}
