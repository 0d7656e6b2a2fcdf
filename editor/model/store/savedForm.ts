import type { EditorClip, EditorComposition } from '../types'
import { copyOf } from './copies'

/** A copy of the project as it is stored. */
export function savedComposition(composition: EditorComposition): EditorComposition {
  const { width, height, fps, extraAspects, shelf, cloudSync, snapMode, tracks, clips, ...others } =
    composition
  return {
    ...copyOf({ width, height, fps, extraAspects, shelf: shelf ?? [] }),
    ...(cloudSync && { cloudSync }),
    ...(snapMode && { snapMode }),
    tracks: copyOf(tracks),
    clips: clips.map(savedClip),
    ...copyOf(others),
  } as EditorComposition
}

/** All of it but the clips. */
export function savedFrame(composition: EditorComposition): Omit<EditorComposition, 'clips'> {
  const { clips: _, ...frame } = savedComposition({ ...composition, clips: [] })
  return frame
}

/** Addresses that only this page knows are left out. */
export function savedClip(clip: EditorClip): EditorClip {
  const saved = copyOf(clip)
  if (isPageLocal(saved.srcUrl)) delete saved.srcUrl
  return saved
}

export function isPageLocal(url: string | undefined): boolean {
  return url?.startsWith('blob:') ?? false
}
