import { ASPECT_PRESETS } from '../../model/aspects'

/** What a new video is made from. */
export interface NewVideo {
  projectName: string
  width: number
  height: number
  fps: number
}

/** Encoders want even sizes. */
const even = (length: number) => Math.max(2, Math.round(length / 2) * 2)

/** The size in pixels of a preset's shape; the resolution is that of the short side. */
export function sizeOf(aspectKey: string, resolution: number): { width: number; height: number } {
  const preset = ASPECT_PRESETS.find(({ key }) => key === aspectKey) ?? ASPECT_PRESETS[0]
  const ratio = preset ? preset.width / preset.height : 1
  return ratio >= 1
    ? { width: even(resolution * ratio), height: even(resolution) }
    : { width: even(resolution), height: even(resolution / ratio) }
}

/** In per cent. The last step of an opening comes when every file has arrived, so it never looks finished. */
export function openingPercent(progress: { done: number; total: number } | null | undefined): number {
  if (!progress || progress.total <= 0) return 0
  return Math.min(97, Math.round((progress.done / progress.total) * 100))
}
