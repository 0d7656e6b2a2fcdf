/** Tells the newest of several overlapping requests from those that it has overtaken. */
export function createRequestSequencer() {
  let latest = 0
  return {
    next: () => ++latest,
    isCurrent: (request: number) => request === latest,
  }
}
