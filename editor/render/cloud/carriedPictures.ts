import { VideoEditorApi } from '../../services/videoEditorApi'
import type { OverlayPatch } from '../overlayPatch'

/** More picture data than this, in characters, goes up before the job. */
const INLINE_LIMIT = 6 * 1024 * 1024

/** What a render job says about the pictures that come with it. */
interface CarriedPictures {
  overlayImages?: readonly OverlayPatch[]
  overlayPackKey?: string
  overlayCount?: number
}

/** Few pictures travel with the job; many are put where the renderer finds them, and fail if that refuses them. */
export async function carriedPictures(
  orgId: string,
  pictures: readonly OverlayPatch[],
  onUpload: () => void = () => undefined,
): Promise<CarriedPictures> {
  const overlayCount = pictures.length
  if (overlayCount === 0) return {}
  const size = pictures.reduce((sum, picture) => sum + picture.data.length, 0)
  if (size <= INLINE_LIMIT) return { overlayImages: pictures, overlayCount }

  onUpload()
  const { url, key, headers } = (await VideoEditorApi.createOverlaySlot(orgId)).data ?? {}
  if (!url || !key || !headers) return { overlayImages: pictures, overlayCount }
  const answer = await fetch(url, { method: 'PUT', headers, body: JSON.stringify(pictures) })
  if (!answer.ok) throw new Error(`storage refused the upload (${answer.status})`)
  return { overlayPackKey: key, overlayCount }
}
