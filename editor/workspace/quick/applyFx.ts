import { CLIP_TRANSITIONS } from '../../model/clipTransitions'
import { fxEntry, fxParams } from '../../model/fx/catalog'
import { DEFAULT_TRANSITION_MS } from '../../model/limits'
import { clipEndMs } from '../../model/media'
import type { FxApplyRequest } from '../../panels/library/effects/fxCards'
import type { EditorContext } from '../editorContext'

const seconds = (ms: number) => `${(ms / 1000).toFixed(1)}s`

type Editor = Pick<EditorContext, 'comp' | 'playback' | 'showToast'>

/** A transition goes on the cut nearest the playhead, an effect on the selected clip. */
export function applyFxFromBrowser(editor: Editor, { key, params }: FxApplyRequest): void {
  const { comp, playback, showToast } = editor
  const entry = fxEntry(key)
  if (!entry) return
  if (entry.transitionType) {
    return applyTransition(editor, entry.transitionType(fxParams(entry, params)))
  }

  const clip = comp.selectedClip
  if (!clip) return showToast('Select a clip first', 'warning')
  const playheadMs = playback.playheadMs.value
  const isInside = playheadMs >= clip.startMs && playheadMs < clipEndMs(clip)
  const span = comp.addFx(clip.id, key, { atMs: isInside ? playheadMs - clip.startMs : 0, params })
  if (!span) return showToast(`${entry.title} does not go on this layer`, 'warning')
  showToast(`${entry.title} added at ${seconds(clip.startMs + span.startMs)}`)
}

function applyTransition({ comp, playback, showToast }: Editor, type: string): void {
  const distance = ({ atMs }: { atMs: number }) => Math.abs(atMs - playback.playheadMs.value)
  const [first, ...others] = comp.mainJunctions
  if (!first) return showToast('Add two adjacent clips first', 'warning')
  const nearest = others.reduce((best, cut) => (distance(cut) < distance(best) ? cut : best), first)
  comp.setTransition(nearest.leftClip.id, { type, durationMs: DEFAULT_TRANSITION_MS })
  const { label = 'Transition' } = CLIP_TRANSITIONS.find(({ key }) => key === type) ?? {}
  showToast(`${label} applied at ${seconds(nearest.atMs)}`)
}
