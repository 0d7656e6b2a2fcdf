import { effectEntry, fxDefaults } from '../../model/fx/catalog'
import type { CompositionStore } from '../../model/store'
import type { ClipText, EditorClip, FxSpan } from '../../model/types'
import { addVideo } from '../../preview/testing/stage'

const SCENE_MS = 1000

export type Values = Partial<EditorClip>

/**
 * What clips show: colours with sharp edges, a soft gradient, a picture taller than wide, one with pixels that are not
 * square, one of a phone that was held upright, or the first as through a veil.
 */
export type Film = 'bars' | 'gradient' | 'tall' | 'squeezed' | 'upright' | 'sheer'
export type Films = Readonly<Record<Film, string>>

/** A time at which stage and export are compared. */
interface Moment {
  name: string
  atMs: number
  /** How much of any part of the picture may differ, where that should be less than usual. */
  mostApart?: number
}

/** Scenes of a second each, one after the other, so that a single render shows them all. */
export class Reel {
  readonly moments: Moment[] = []
  private startMs = 0
  private layers = { video: 0, text: 0 }

  constructor(
    readonly comp: CompositionStore,
    readonly films: Films,
  ) {}

  /** Fills the next second, or a few; `atMs` are the times that are looked at, counted from its start. */
  scene(
    name: string,
    fill: () => void,
    atMs: readonly number[] | (() => readonly number[]) = [400],
    seconds = 1,
    mostApart?: number,
  ) {
    this.layers = { video: 0, text: 0 }
    fill()
    for (const ms of typeof atMs === 'function' ? atMs() : atMs)
      this.moments.push({ name: `${name} at ${ms}`, atMs: this.startMs + ms, mostApart })
    this.startMs += seconds * SCENE_MS
  }

  /** A clip of the main layer. Times are counted from the scene's start. */
  main(values: Values = {}, film: Film = 'bars') {
    this.video(values, film)
  }

  /** Footage of a layer over those that the scene has so far, or of the one that is given. */
  above(values: Values, film: Film = 'bars', trackId = this.layer('video')) {
    this.video(values, film, trackId)
  }

  /** A wall of small pictures, so that one frame shows a dozen things. */
  wall(pictures: readonly Values[], film: Film = 'bars') {
    const columns = Math.ceil(Math.sqrt(pictures.length))
    for (const [i, values] of pictures.entries()) this.above(inCell(values, i, columns), film)
  }

  text(content: string, text: Partial<ClipText> = {}, values: Values = {}) {
    const clip = this.comp.addTextClip('title', this.startMs, this.layer('text'))
    if (!clip) throw new Error('no text')
    this.comp.updateText(clip.id, { content, ...text })
    this.comp.updateClip(clip.id, { durationMs: SCENE_MS, ...values, startMs: this.startMs })
  }

  shape(key: string, values: Values) {
    const clip = this.comp.addShapeClip(key, this.startMs, this.layer('video'))
    if (!clip) throw new Error('no shape')
    this.comp.updateClip(clip.id, { durationMs: SCENE_MS, ...values, startMs: this.startMs })
  }

  /** Cuts the clip that was added last in two, in the middle of the scene. */
  splitLast() {
    const clipId = this.comp.composition.clips.at(-1)?.id
    if (!this.comp.splitAtPlayhead(this.startMs + SCENE_MS / 2, clipId)) throw new Error('no split')
  }

  /** Layers are used again by every scene, since there can be only so many. */
  layer(kind: 'video' | 'text'): string {
    const tracks = this.comp.composition.tracks.filter(track => track.kind === kind && !track.isMain)
    const id = tracks.at(-1 - this.layers[kind]++)?.id ?? this.comp.addTrack(kind)?.id
    if (!id) throw new Error(`no further ${kind} layer`)
    return id
  }

  private video(values: Values, film: Film, trackId?: string) {
    const startMs = this.startMs + (values.startMs ?? 0)
    const timing = { inMs: 1000, durationMs: SCENE_MS, ...values, startMs }
    addVideo(this.comp, this.films[film], { ...timing, ...(trackId && { trackId }) })
  }
}

/** The place of the nth small picture of a wall. */
export function inCell(values: Values, i: number, columns: number): Values {
  const middle = (cell: number) => (100 * (cell + 0.5)) / columns
  const place = { xPct: middle(i % columns), yPct: middle(Math.floor(i / columns)), scale: 0.9 / columns }
  return { ...values, transform: { ...place, ...values.transform } }
}

/** A timed effect over the whole scene. */
export function fx(type: string, params: FxSpan['params'] = {}, durationMs = SCENE_MS): FxSpan {
  const defaults = fxDefaults(effectEntry(type) ?? { params: [] })
  return { id: type, type, startMs: 0, durationMs, easing: 'linear', params: { ...defaults, ...params } }
}
