import { fillFrame, keepMainSize } from '../motion/layerSize'
import { pictureAspects } from '../pictureAspects'
import type { EditorClip, EditorComposition } from '../types'
import type { StoreState } from './state'

/** A picture's shape beside the frame's; the frame's own while it isn't known. */
function aspectInFrame({ srcUrl = '', animate }: EditorClip, { width, height }: EditorComposition): number {
  const frame = width / height
  const own = animate ? animate.width / animate.height : pictureAspects.get(srcUrl)
  return (own ?? frame) / frame
}

/**
 * Puts a clip on a layer. A picture that leaves the main layer keeps its size, and one that comes there fills the
 * frame. Shapes have a size of their own on every layer.
 */
export function putOnLayer(
  state: StoreState,
  clip: EditorClip,
  trackId: string,
  wasMain = state.isMainClip(clip),
): void {
  clip.trackId = trackId
  const isMain = state.isMainClip(clip)
  if (isMain === wasMain || clip.shape) return
  if (isMain) fillFrame(clip, aspectInFrame(clip, state.composition))
  else keepMainSize(clip, aspectInFrame(clip, state.composition))
}
