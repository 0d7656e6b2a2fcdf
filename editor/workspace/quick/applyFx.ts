/*
 * Places a card from the effects browser into the composition. A catalog entry with a transition
 * type goes to one of the main track's cuts; other entries become a span on the selected clip, and
 * an entrance is then played once. Each route ends in a toast, for success as well as refusal,
 * except that an unknown key is dropped silently.
 */
import { watch } from 'vue'
import { CLIP_TRANSITIONS } from '../../model/clipTransitions'
import { fxEntry, fxParams } from '../../model/fx/catalog'
import { fxDirection } from '../../model/fx/span'
import { DEFAULT_TRANSITION_MS } from '../../model/limits'
import { covers } from '../../model/media'
import type { PlaybackClock } from '../../model/playbackClock'
import { lengthLabel } from '../../model/time'
import type { FxSpan } from '../../model/types'
import type { FxApplyRequest } from '../../panels/library/effects/fxCards'
import type { EditorContext } from '../editorContext'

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
  const isExit = entry.mode === 'ramp' && fxDirection({ params: fxParams(entry, params) }) === 'out'
  const edgeMs = isExit ? clip.durationMs : 0
  // Effect times count from the clip's start: with a clip at 4000 ms and the playhead at 5000,
  // `atMs` is 1000. A playhead outside the clip gives the start, or the end for an exit.
  const atMs = covers(clip, playheadMs) ? playheadMs - clip.startMs : edgeMs
  const span = comp.addFx(clip.id, key, { atMs, params })
  if (!span) return showToast(`${entry.title} does not go on this layer`, 'warning')
  showToast(`${entry.title} added at ${lengthLabel(clip.startMs + span.startMs)}`)
  // Asks the span that was really added, whose direction and start may differ from what was
  // requested.
  if (entry.mode === 'ramp' && fxDirection(span) === 'in')
    playEntrance(playback, clip.startMs + span.startMs, span)
}

/** At its first moment an entrance has only taken the clip away, so it is shown once, up to where all is there. */
function playEntrance(playback: PlaybackClock, startMs: number, { durationMs }: FxSpan): void {
  playback.pause()
  playback.seek(startMs)
  playback.play()
  const endMs = startMs + durationMs
  // Waits for whichever comes first, the end of the entrance or playback being stopped, and then
  // removes itself so that later playback is not cut short.
  const stop = watch([playback.playheadMs, playback.playing], ([nowMs, isPlaying]) => {
    if (isPlaying && nowMs < endMs) return
    stop()
    // Playback was stopped before the end, so the playhead stays where it is.
    if (!isPlaying) return
    playback.pause()
    // The clock may have run past `endMs` by the time this is called, so the playhead is put back
    // on it.
    playback.seek(endMs)
  })
}

function applyTransition({ comp, playback, showToast }: Editor, type: string): void {
  const distance = ({ atMs }: { atMs: number }) => Math.abs(atMs - playback.playheadMs.value)
  const [first, ...others] = comp.mainJunctions
  if (!first) return showToast('Add two adjacent clips first', 'warning')
  // The strict comparison keeps the earlier entry of the list when two cuts are equally far away.
  const nearest = others.reduce((best, cut) => (distance(cut) < distance(best) ? cut : best), first)
  comp.setTransition(nearest.leftClip.id, { type, durationMs: DEFAULT_TRANSITION_MS })
  const { label = 'Transition' } = CLIP_TRANSITIONS.find(({ key }) => key === type) ?? {}
  showToast(`${label} applied at ${lengthLabel(nearest.atMs)}`)
}
