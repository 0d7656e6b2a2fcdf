import { clipEndMs } from '../media'
import { createCompositionStore, type CompositionStore } from '../store'
import type { EditorClip, EditorComposition, EditorTrack } from '../types'

/** Layers of every sample, top first. "M" is the main track. */
export const SAMPLE_LAYERS: readonly EditorTrack[] = [
  { id: 'T', kind: 'text', label: 'Text' },
  { id: 'V', kind: 'video', label: 'Video 2' },
  { id: 'M', kind: 'video', label: 'Video', isMain: true },
  { id: 'A', kind: 'audio', label: 'Audio' },
  { id: 'B', kind: 'audio', label: 'Audio 2' },
]

/** A clip in short: its id begins with the letter of its layer, and it plays a minute of footage. */
export type ClipSketch = Partial<EditorClip> & Pick<EditorClip, 'id' | 'startMs' | 'durationMs'>

export function sampleClip(sketch: ClipSketch): EditorClip {
  const trackId = sketch.trackId ?? sketch.id.charAt(0)
  const isText = trackId === 'T'
  const isSound = trackId === 'A' || trackId === 'B'
  return {
    trackId,
    sourceType: isText ? 'text' : 'file',
    label: sketch.id,
    ...(!isText && {
      orgFileId: `file-${sketch.id}`,
      srcUrl: `https://media/${sketch.id}`,
      mimeType: isSound ? 'audio/mpeg' : 'video/mp4',
      srcDurationMs: 60_000,
    }),
    ...(isText && {
      text: {
        content: 'Words',
        fontSizePct: 5,
        color: '#FFFFFF',
        xPct: 50,
        yPct: 50,
        align: 'center',
        bold: false,
        italic: false,
        background: null,
      },
    }),
    inMs: 0,
    volume: 1,
    muted: false,
    opacity: 1,
    transitionAfter: null,
    ...sketch,
  }
}

/** A store with these clips. The main track is not magnetic unless asked. */
export function compWith(clips: ClipSketch[], fields: Partial<EditorComposition> = {}): CompositionStore {
  const comp = createCompositionStore()
  comp.loadComposition({ tracks: SAMPLE_LAYERS, clips: clips.map(sampleClip), snapMode: false, ...fields })
  return comp
}

/** A film and its sound, linked. */
export function linkedPair(name: string, startMs: number, durationMs: number, inMs = 0): ClipSketch[] {
  const shared = { startMs, durationMs, inMs, linkGroupId: `lnk-${name}`, orgFileId: `film-${name}` }
  return [
    { id: `M${name}`, ...shared },
    { id: `A${name}`, ...shared },
  ]
}

export function clipOf(comp: CompositionStore, clipId: string): EditorClip {
  const clip = comp.clipById(clipId)
  if (!clip) throw new Error(`No clip ${clipId}`)
  return clip
}

/** What lies on a layer, as "label start–end". */
export function layout(comp: CompositionStore, trackId: string): string[] {
  return comp
    .clipsOf(trackId)
    .map(clip => `${clip.label} ${Math.round(clip.startMs)}–${Math.round(clipEndMs(clip))}`)
}

/** The part of the source that a clip shows, for clips at normal speed. */
export function sourcePart({ inMs, durationMs }: EditorClip): [fromMs: number, toMs: number] {
  return [Math.round(inMs), Math.round(inMs + durationMs)]
}
