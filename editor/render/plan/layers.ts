import { transitionWindow, type TransitionWindow } from '../../model/clipTransitions'
import { hasLayerEffects } from '../../model/look/layerEffects'
import { clipEndMs } from '../../model/media'
import type { EditorClip, EditorComposition, EditorTrack } from '../../model/types'

/** The clips that are seen or heard, by the part they play. */
export interface PlanLayers {
  mainTrack: EditorTrack | undefined
  /** Clips of the layers that are switched on. */
  enabled: EditorClip[]
  /** Footage of the main layer, in time. */
  main: EditorClip[]
  /** Footage and shapes of the other layers, in drawing order. */
  others: EditorClip[]
  /** Those among them that lie behind the main layer. */
  behind: ReadonlySet<EditorClip>
  /** Cuts with a transition between footage of the other layers. */
  crossings: LayerCrossing[]
  texts: EditorClip[]
  /** In time. */
  music: EditorClip[]
  /** When the last clip of any kind ends. */
  endMs: number
  /** When the last clip that can be seen ends. */
  pictureEndMs: number
}

export interface LayerCrossing {
  from: EditorClip
  to: EditorClip
  window: TransitionWindow
}

export const isFootage = (clip: EditorClip) => clip.sourceType === 'file'
export const isShape = (clip: EditorClip) => clip.sourceType === 'shape' && clip.shape !== undefined

function hasWords({ sourceType, text }: EditorClip): boolean {
  if (sourceType !== 'text' || !text) return false
  return Boolean(text.content.trim()) || Boolean(text.captionAnim?.words.length)
}

/** Whether footage has shadows or glows on its frame, at any time. */
export function hasFrameEffects(clip: EditorClip): boolean {
  const frames = [clip.frame, ...(clip.keyframes ?? []).map(({ frame }) => frame)]
  return isFootage(clip) && frames.some(frame => hasLayerEffects(frame?.effects))
}

const byStart = (a: EditorClip, b: EditorClip) => a.startMs - b.startMs
const latestEnd = (clips: readonly EditorClip[]) =>
  clips.reduce((end, clip) => Math.max(end, clipEndMs(clip)), 0)

export function planLayers({ tracks, clips }: Pick<EditorComposition, 'tracks' | 'clips'>): PlanLayers {
  const trackOf = new Map(tracks.map(track => [track.id, track]))
  const kindOf = (clip: EditorClip) => trackOf.get(clip.trackId)?.kind
  const mainTrack = tracks.find(track => track.isMain) ?? tracks.find(track => track.kind === 'video')
  const enabled = clips.filter(clip => !trackOf.get(clip.trackId)?.disabled)

  const isMain = (clip: EditorClip) => clip.trackId === mainTrack?.id
  // The first layer of the list is in front, so it is drawn last.
  const depth = new Map(tracks.map((track, i) => [track.id, -i]))
  const depthOf = (clip: EditorClip) => depth.get(clip.trackId) ?? 0
  const mainDepth = depth.get(mainTrack?.id ?? '') ?? 0
  const others = enabled
    .filter(clip => kindOf(clip) === 'video' && (isShape(clip) || (isFootage(clip) && !isMain(clip))))
    .sort((a, b) => depthOf(a) - depthOf(b) || byStart(a, b))
  return {
    mainTrack,
    enabled,
    main: enabled.filter(clip => isMain(clip) && isFootage(clip)).sort(byStart),
    others,
    behind: new Set(others.filter(clip => depthOf(clip) < mainDepth)),
    crossings: crossingsOf(others),
    texts: enabled.filter(hasWords),
    music: enabled.filter(clip => kindOf(clip) === 'audio' && isFootage(clip)).sort(byStart),
    endMs: latestEnd(enabled),
    pictureEndMs: latestEnd(enabled.filter(clip => ['video', 'text'].includes(kindOf(clip) ?? ''))),
  }
}

/** `clips` are in drawing order, so those of a layer follow each other in time. */
function crossingsOf(clips: readonly EditorClip[]): LayerCrossing[] {
  return clips.flatMap((from, i): LayerCrossing[] => {
    const to = clips[i + 1]
    if (!to || to.trackId !== from.trackId || !isFootage(from) || !isFootage(to)) return []
    const window = transitionWindow(from, to)
    return window ? [{ from, to, window }] : []
  })
}
