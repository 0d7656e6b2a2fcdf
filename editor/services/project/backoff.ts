const delaysMs = [5_000, 15_000, 45_000, 120_000]

/** How long to wait after that many failures in a row, before the next try. */
export function backoffDelay(failuresBefore: number): number {
  return delaysMs[failuresBefore] ?? 120_000
}
