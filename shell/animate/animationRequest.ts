/*
 * Turns whatever a page sent into a typed render or frame request, or throws an error that names
 * what is wrong. Both kinds pass the same checks first and then differ in how sizes are rounded
 * and in the fields of their own. Sizes, rates, times, the document and each asset's token and URL
 * are refused when bad, while a bad clip id, label, MIME type or asset list is replaced or
 * dropped.
 */
import type { AnimateAsset, AnimateFrameRequest, AnimateRenderRequest } from '../../bridge/animate'
import { fieldsOf } from '../calls'

const LEAST_SIDE = 16
const MOST_SIDE = 4096
/**
 * Rate and duration are checked one by one here, not as a product: an hour at 60 fps passes both,
 * and that is 216,000 frames.
 */
export const MOST_FRAMES = 60 * 60
const MOST_DOCUMENT_BYTES = 2 * 1024 * 1024
const MOST_ASSETS = 24
const LONGEST_MS = 3_600_000

const TOKEN = /^[a-z0-9][a-z0-9_-]{0,31}$/
/**
 * The local form is anchored at its end, so a dot, slash or query after the id is refused; for
 * https only the beginning is looked at.
 */
const ASSET_URL = /^(tovu-local:\/\/[a-z0-9-]+$|https:\/\/)/i

function numberIn(fields: Record<string, unknown>, name: string, least: number, most: number): number {
  // Numeric text such as '30' is taken too. A missing field becomes NaN and is refused, but null
  // becomes 0, which passes where the least is 0, as for atMs.
  const value = Number(fields[name])
  if (Number.isFinite(value) && value >= least && value <= most) return value
  throw new Error(`${name} out of range`)
}

function checkedDocument(value: unknown): string {
  if (typeof value !== 'string' || !value.trim()) throw new Error('document is required')
  if (Buffer.byteLength(value) > MOST_DOCUMENT_BYTES) throw new Error('document too large')
  return value
}

function checkedAssets(value: unknown): AnimateAsset[] {
  if (!Array.isArray(value)) return []
  if (value.length > MOST_ASSETS) throw new Error('too many assets')
  return value.map(asset => {
    // An entry that is no record yields no fields, so it is refused for its token instead of
    // failing on the destructuring.
    const { token, url, mimeType } = fieldsOf(asset)
    if (typeof token !== 'string' || !TOKEN.test(token)) throw new Error(`bad asset token ${token}`)
    if (typeof url !== 'string' || !ASSET_URL.test(url))
      throw new Error(`asset ${token} has an unsupported URL`)
    return { token, url, mimeType: typeof mimeType === 'string' ? mimeType : undefined }
  })
}

/** What both requests have. Everything in them comes from a page. */
function checkedAnimation(fields: Record<string, unknown>) {
  return {
    width: numberIn(fields, 'width', LEAST_SIDE, MOST_SIDE),
    height: numberIn(fields, 'height', LEAST_SIDE, MOST_SIDE),
    fps: numberIn(fields, 'fps', 1, 60),
    durationMs: numberIn(fields, 'durationMs', 100, LONGEST_MS),
    document: checkedDocument(fields.document),
    assets: checkedAssets(fields.assets),
  }
}

/**
 * What is stripped can leave nothing, as with '../', and then 'clip' stands in, so the result has
 * 1 to 64 characters.
 */
const cleanClipId = (clipId: unknown): string =>
  String(clipId ?? '')
    .replace(/[^\w-]/g, '')
    .slice(0, 64) || 'clip'

/**
 * Both limits of a side are even, so rounding can't leave the range: 4095.5 becomes 4096 and 16.9
 * becomes 16.
 */
const evenly = (side: number) => 2 * Math.round(side / 2)

export function checkedRender(raw: unknown): AnimateRenderRequest {
  const fields = fieldsOf(raw)
  const animation = checkedAnimation(fields)
  return {
    ...animation,
    width: evenly(animation.width),
    height: evenly(animation.height),
    clipId: cleanClipId(fields.clipId),
    label: typeof fields.label === 'string' ? fields.label : undefined,
  }
}

export function checkedFrame(raw: unknown): AnimateFrameRequest {
  const fields = fieldsOf(raw)
  const animation = checkedAnimation(fields)
  return {
    ...animation,
    width: Math.round(animation.width),
    height: Math.round(animation.height),
    atMs: numberIn(fields, 'atMs', 0, LONGEST_MS),
  }
}
