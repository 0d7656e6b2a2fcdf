import type { CaptionLook } from '../text/captionLooks'
import type { EditorClip, EditorComposition, EditorTrack } from '../types'
import type { CaptionSets } from './captionSegments'
import type { History } from './history'
import type { Selection } from './selection'

export const NO_CAPTIONS: CaptionSets = { active: '', byLang: {} }

/** What every family of edits works on. */
export interface StoreState {
  /** Set on a scratch copy, on which a gesture tries what it will do. */
  isRehearsal?: true
  composition: EditorComposition
  captions: { value: CaptionSets }
  captionLook: { value: CaptionLook }
  selection: Selection
  history: History
  clip(id: string | null | undefined): EditorClip | undefined
  track(id: string | null | undefined): EditorTrack | undefined
  mainTrack(): EditorTrack | undefined
  isMainClip(clip: Pick<EditorClip, 'trackId'>): boolean
  clipsOf(trackId: string): readonly EditorClip[]
  /** Puts a clip on the timeline and answers its reactive record. */
  insert(clip: EditorClip): EditorClip
  remove(concerns: (clip: EditorClip) => boolean): void
  /** The clips that move, split and change speed with this one; itself alone when it is not linked. */
  linkedWith(clip: EditorClip): EditorClip[]
  /** The members of its combined clip in start order; itself alone when it is not combined. */
  combinedWith(clip: EditorClip): EditorClip[]
}

/** Whether a clip fills the frame, as the pictures of the main layer do. Shapes have a size of their own there too. */
export function fillsFrame(state: StoreState, clip: EditorClip): boolean {
  return state.isMainClip(clip) && !clip.shape
}

export function inStartOrder(clips: readonly EditorClip[]): EditorClip[] {
  // Each start is read once: reading a reactive record costs more than sorting.
  return clips
    .map(clip => ({ clip, startMs: clip.startMs }))
    .sort((a, b) => a.startMs - b.startMs)
    .map(({ clip }) => clip)
}
