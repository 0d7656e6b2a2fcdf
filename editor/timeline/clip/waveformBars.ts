import { clamp } from '../../model/numbers'
import { sourcePosition, type ShownSource } from './thumbStrip'

const BAR_SLOT_PX = 3
const BAR_PART = 0.62
const HEIGHT_PART = 0.92

/** The stretch of a clip that its canvas covers, in pixels from the clip's start. */
export interface Stretch {
  from: number
  to: number
  /** Width of the whole clip. */
  width: number
}

/** Draws the bars of a stretch, each from the bottom up. */
export function drawWaveform(
  canvas: HTMLCanvasElement,
  peaks: readonly number[],
  source: ShownSource & { durationMs: number },
  { from, to, width }: Stretch,
  color: string,
): void {
  const context = canvas.getContext('2d')
  if (!context || peaks.length === 0) return
  const bars = Math.max(1, Math.floor(width / BAR_SLOT_PX))
  const slot = width / bars
  const scale = canvas.width / (to - from)
  const barWidth = Math.max(1, slot * BAR_PART * scale)
  context.fillStyle = color
  context.beginPath()
  for (let k = Math.floor(from / slot); k < Math.min(bars, Math.ceil(to / slot)); k++) {
    const along = (k + 0.5) / bars
    const position = sourcePosition(source, along * Math.max(1, source.durationMs), along)
    const peak = peaks[clamp(Math.floor(position * peaks.length), 0, peaks.length - 1)] ?? 0
    const height = Math.min(1, peak * HEIGHT_PART) * canvas.height
    context.rect(((k + 0.5) * slot - from) * scale - barWidth / 2, canvas.height - height, barWidth, height)
  }
  context.fill()
}
