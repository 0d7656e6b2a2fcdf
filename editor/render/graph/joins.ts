/** Streams that follow each other; `overlap` is how much of one lies over the one before. */
export interface JoinPart {
  stream: string
  length: number
  overlap: number
  /** Name of the transition over the overlap. */
  transition?: string
}

export interface Joiner {
  concat(streams: readonly string[]): string
  /** Crosses from one stream to the next; `at` is where in the first the overlap begins. */
  cross(left: string, right: string, at: number, part: JoinPart): string
}

/** Joins pictures or sounds, in as few steps as the transitions allow. */
export function joined(parts: readonly JoinPart[], { concat, cross }: Joiner): string {
  let waiting: string[] = []
  let length = 0
  const flush = () => (waiting.length === 1 ? (waiting[0] ?? '') : concat(waiting))
  for (const part of parts) {
    if (part.overlap > 0 && waiting.length > 0) {
      waiting = [cross(flush(), part.stream, length - part.overlap, part)]
      length -= part.overlap
    } else {
      waiting.push(part.stream)
    }
    length += part.length
  }
  return flush()
}
