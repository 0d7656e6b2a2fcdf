import { asJpeg, COVER_WIDTH, type CoverPicture } from '../coverFrame'

export const COVER_TYPES = ['image/jpeg', 'image/png', 'image/webp']

/** A picture of the user's as a cover: never enlarged, and as JPEG. Rejects when it can't be read. */
export async function coverFromFile(file: Blob): Promise<CoverPicture> {
  const picture = await createImageBitmap(file)
  const factor = Math.min(1, COVER_WIDTH / picture.width)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(2, Math.round(picture.width * factor))
  canvas.height = Math.max(2, Math.round(picture.height * factor))
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  return asJpeg(canvas)
}
