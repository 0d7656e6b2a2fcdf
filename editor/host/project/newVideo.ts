/** What a new video is made from. */
export interface NewVideo {
  projectName: string
  width: number
  height: number
  fps: number
}

/** In per cent. The last step of an opening comes when every file has arrived, so it never looks finished. */
export function openingPercent(progress: { done: number; total: number } | null | undefined): number {
  if (!progress || progress.total <= 0) return 0
  return Math.min(97, Math.round((progress.done / progress.total) * 100))
}
