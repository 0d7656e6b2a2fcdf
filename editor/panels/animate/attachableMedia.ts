/*
 * Offers the media of a project that a block can still take, and attaches the one that was chosen.
 * Attaching happens in two writes: the asset goes in at once, and its width and height follow when
 * the file has been measured. An asset whose size can't be found stays attached without one.
 */
import { MAX_ANIMATE_ASSETS } from '../../model/limits'
import { isImageMime, NO_LENGTH_LIMIT } from '../../model/media'
import type { CompositionStore } from '../../model/store'
import type { AnimateAsset, EditorClip } from '../../model/types'
import { probeMediaMetadata } from '../../render/capture/probeMediaMetadata'
import { inTime } from '../../services/inTime'
import { playableUrl } from '../../services/mediaAddress'
import { pictureSize } from '../../services/pictureSize'

type Attachable = Omit<AnimateAsset, 'token'>

/** The project's pictures and footage that a block does not have yet. */
export function attachCandidates(comp: CompositionStore, block: EditorClip): Attachable[] {
  const { clips, shelf = [] } = comp.composition
  // The shelf comes first, so its entry wins when a clip uses the same file. A clip's own
  // `durationMs` is its length on the timeline, so the length of its source takes that place.
  const sources = [
    ...shelf,
    ...clips
      .filter(({ id, sourceType }) => id !== block.id && sourceType === 'file')
      .map(({ srcDurationMs, ...clip }) => ({ ...clip, durationMs: srcDurationMs })),
  ]
  // Starts with what the block already has and grows in the loop: two clips cut from one file give
  // one candidate.
  const seen = new Set(block.animate?.assets.map(({ mediaId }) => mediaId))
  const found: Attachable[] = []
  for (const { orgFileId: mediaId, label, mimeType = '', srcUrl, durationMs } of sources) {
    if (!mediaId || seen.has(mediaId) || !/^(image|video)\//.test(mimeType)) continue
    seen.add(mediaId)
    found.push({
      mediaId,
      name: label || 'Media',
      kind: isImageMime(mimeType) ? 'image' : 'video',
      mimeType,
      url: srcUrl ?? '',
      durationMs: durationMs && durationMs < NO_LENGTH_LIMIT ? durationMs : undefined,
    })
  }
  return found
}

/**
 * A clip without `animate` counts as full, so it has no room.
 */
export const hasRoomForAssets = ({ animate }: EditorClip) =>
  (animate?.assets.length ?? MAX_ANIMATE_ASSETS) < MAX_ANIMATE_ASSETS

/** Gives a block something to draw with; its size helps whoever writes the animation. */
export async function attachProjectAsset(
  comp: CompositionStore,
  clipId: string,
  media: Attachable,
): Promise<void> {
  const attached = comp.attachAnimateAsset(clipId, media)
  const size = attached && media.url ? await naturalSize(media) : null
  if (!attached || !size) return
  // Read again after the wait, as the list may have changed meanwhile. The token finds the asset
  // wherever it now stands, and the others are kept as they are.
  const assets = comp.clipById(clipId)?.animate?.assets ?? []
  comp.updateAnimate(clipId, {
    assets: assets.map(asset => (asset.token === attached.token ? { ...asset, ...size } : asset)),
  })
}

const PICTURE_MS = 8000

async function naturalSize({ kind, url, mimeType }: Attachable) {
  const size =
    kind === 'video'
      ? await probeMediaMetadata(url, mimeType)
      : await inTime(pictureSize(playableUrl(url)), PICTURE_MS)
  // A missing size and a width or height of 0 both end as null, so no empty size is written.
  const { width, height } = size ?? {}
  return width && height ? { width, height } : null
}
