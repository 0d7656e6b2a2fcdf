/** Where something dragged over the timeline would lie once it is dropped. */
export interface DropLanding {
  /** Null for a layer that would be made. */
  trackId: string | null
  /** The layer below the new one, if there is any. */
  belowId: string | null
  startMs: number
  durationMs: number
}
