import { trackForBlock } from '../../model/blockTrack'
import type { EditorContext } from '../editorContext'

/** Puts an empty animation at the playhead; the inspector then shows where it is described. */
export function addAnimateBlockAtPlayhead({ comp, playback, showToast }: EditorContext): void {
  const clip = comp.asOneStep(() => {
    const track = trackForBlock(comp)
    return track && comp.addAnimateBlock(track.id, playback.playheadMs.value)
  })
  if (clip) showToast('✨ AI Animate block — describe it in the inspector')
  else showToast('Add a video layer first', 'warning')
}
