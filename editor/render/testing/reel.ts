import type { CompositionStore } from '../../model/store'
import { effectEntry, fxDefaults } from '../../model/fx/catalog'
import type { ClipText, EditorClip, FxSpan } from '../../model/types'
import { addVideo } from '../../preview/testing/stage'

export const SCENE_MS = 1000

type Values = Partial<EditorClip>

/** A time at which stage and export are compared. */
export interface Moment {
  name: string
  atMs: number
}

export type Films = readonly [string, string, string]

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
  scene(name: string, fill: () => void, atMs: readonly number[] = [500], seconds = 1) {
    this.layers = { video: 0, text: 0 }
    fill()
    for (const ms of atMs) {
      this.moments.push({ name: atMs.length > 1 ? `${name} at ${ms}` : name, atMs: this.startMs + ms })
    }
    this.startMs += seconds * SCENE_MS
  }

  main(values: Values = {}, film: 0 | 1 | 2 = 0) {
    const { startMs = 0 } = values
    const media = { inMs: 1000, durationMs: SCENE_MS, ...values, startMs: this.startMs + startMs }
    return addVideo(this.comp, this.films[film], media)
  }

  /** Footage of a layer over those that the scene has so far. */
  above(values: Values, film: 0 | 1 | 2 = 1, trackId = this.layer('video')) {
    const { startMs = 0 } = values
    const media = { inMs: 1000, durationMs: SCENE_MS, ...values, startMs: this.startMs + startMs, trackId }
    return addVideo(this.comp, this.films[film], media)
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

  /** Layers are used again by every scene, since there can be only so many. */
  layer(kind: 'video' | 'text'): string {
    const tracks = this.comp.composition.tracks.filter(track => track.kind === kind && !track.isMain)
    const known = tracks.at(-1 - this.layers[kind]++)
    const id = known?.id ?? this.comp.addTrack(kind)?.id
    if (!id) throw new Error(`no further ${kind} layer`)
    return id
  }
}

/** A timed effect over the whole scene. */
export function fx(type: string, params: FxSpan['params'] = {}, durationMs = SCENE_MS): FxSpan {
  const defaults = fxDefaults(effectEntry(type) ?? { params: [] })
  return { id: type, type, startMs: 0, durationMs, easing: 'linear', params: { ...defaults, ...params } }
}
