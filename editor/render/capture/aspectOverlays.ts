import { AUDIO_STRIP } from './audioStrip'

export interface AspectGuide {
  key: string
  /** Width by height. */
  ratio: number
}

/** The largest rectangle of a ratio in the middle of a frame; null when the frame has that ratio already. */
export function aspectRect(
  width: number,
  height: number,
  ratio: number,
): { x: number; y: number; w: number; h: number } | null {
  if (!(width > 0 && height > 0 && ratio > 0) || Math.abs(width / height - ratio) < 0.01) return null
  const w = Math.min(width, height * ratio)
  const h = w / ratio
  return { x: (width - w) / 2, y: (height - h) / 2, w, h }
}

/** Marks where other formats would crop a captured frame. Answers how many could be marked. */
export function drawAspectOverlays(canvas: HTMLCanvasElement, guides: readonly AspectGuide[]): number {
  const context = canvas.getContext('2d')
  if (!context) return 0
  const { width, height } = canvas
  const size = Math.max(10, Math.round(0.035 * height))
  const inset = Math.max(3, Math.round(0.35 * size))
  let count = 0
  for (const { key, ratio } of guides) {
    const rect = aspectRect(width, height, ratio)
    if (!rect) continue
    const { x, y, w, h } = rect
    count++
    context.save()
    context.fillStyle = 'rgba(0,0,0,0.34)'
    context.beginPath()
    context.rect(0, 0, width, height)
    context.rect(x, y, w, h)
    context.fill('evenodd')

    context.setLineDash([Math.max(4, 0.5 * size), Math.max(3, 0.35 * size)])
    context.lineWidth = Math.max(2, Math.round(0.004 * height))
    context.strokeStyle = 'rgba(64,232,214,0.95)'
    context.strokeRect(x, y, w, h)

    context.font = `700 ${size}px ${AUDIO_STRIP.font}`
    context.textBaseline = 'top'
    context.fillStyle = 'rgba(0,0,0,0.72)'
    context.fillRect(x + inset, y + inset, context.measureText(key).width + 2 * inset, size + inset)
    context.fillStyle = 'rgb(64,232,214)'
    context.fillText(key, x + 2 * inset, y + 1.35 * inset)
    context.restore()
  }
  return count
}
