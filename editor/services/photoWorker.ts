import { pictureType } from './pictureType'

export interface CopyOrder {
  original: string
  size: { width: number; height: number }
  /** Of the copy. */
  longerSide: number
}

const QUALITY = 0.92

/** Answers a smaller copy of a photo, upright; null of what moves or can't be read. */
addEventListener('message', ({ data }: MessageEvent<CopyOrder>) => {
  void copyOf(data).then(
    copy => postMessage(copy),
    () => postMessage(null),
  )
})

async function copyOf({ original, size, longerSide }: CopyOrder): Promise<Blob | null> {
  const file = await (await fetch(original)).blob()
  const data = await file.arrayBuffer()
  // A JPEG can be worked out at some eighths of its size, which takes a fraction of the time.
  const eighths = Math.min(8, Math.ceil((8 * longerSide) / Math.max(size.width, size.height)))
  const decoder = new ImageDecoder({
    data,
    type: pictureType(data) ?? file.type,
    desiredWidth: Math.ceil((size.width * eighths) / 8) + 1,
    desiredHeight: Math.ceil((size.height * eighths) / 8) + 1,
  })
  await decoder.tracks.ready
  if ((decoder.tracks.selectedTrack?.frameCount ?? 1) > 1) return null
  const { image } = await decoder.decode()
  const { displayWidth: width, displayHeight: height } = image
  const scale = Math.min(1, longerSide / Math.max(width, height))
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) return null
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  const hasAlpha = /A/.test(image.format ?? '')
  return canvas.convertToBlob({ type: hasAlpha ? 'image/webp' : 'image/jpeg', quality: QUALITY })
}
