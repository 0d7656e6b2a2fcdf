/** A line across the canvas that dragged layers snap to, in percent along one axis. */
export interface SnapGuide {
  pct: number
  kind: 'centre' | 'edge' | 'item'
}

export interface TouchedGuide extends SnapGuide {
  /** Reported as "x"; who snaps vertically relabels it. */
  axis: 'x' | 'y'
}

const rankOf = (kind: string) => (kind === 'centre' ? 0 : kind === 'edge' ? 1 : 2)

/** Moves the middle or either edge of an element of that size onto the nearest guide within the threshold. */
export function snapToGuides(
  position: number,
  size: number,
  guides: readonly SnapGuide[],
  threshold: number,
): { pct: number; guides: TouchedGuide[] } {
  const untouched = { pct: position, guides: [] }
  if (!(threshold > 0)) return untouched

  const linesAt = (pct: number) => [pct - size / 2, pct, pct + size / 2]
  let best: { move: number; rank: number } | undefined
  for (const guide of guides) {
    for (const line of linesAt(position)) {
      const move = guide.pct - line
      const rank = rankOf(guide.kind)
      if (Math.abs(move) > threshold) continue
      const closer = best ? Math.abs(best.move) - Math.abs(move) : Infinity
      if (!best || closer > 1e-9 || (closer >= -1e-9 && rank < best.rank)) best = { move, rank }
    }
  }
  if (!best) return untouched

  const pct = position + best.move
  const touched = guides.filter(guide => linesAt(pct).some(line => Math.abs(line - guide.pct) <= 1e-6))
  const single = new Map(touched.map(guide => [`${guide.pct} ${guide.kind}`, guide]))
  return { pct, guides: [...single.values()].map(({ pct, kind }) => ({ axis: 'x' as const, pct, kind })) }
}
