import type { CSSProperties } from 'vue'
import type { CompositionStore } from '../model/store'
import type { PlaybackClock } from '../model/playbackClock'
import type { AtmosKind } from '../model/fx/catalog'
import type { Gradient, LayerEffects, ShapeKind, ShapeStyle } from '../model/types'

/**
 * The stage is read by others: captures paint it into pictures, the assistant marks it while it takes the
 * window's pixels. They rely on these classes and attributes, so each change here is one for them too:
 *
 * ```text
 * .epv                              the preview
 *   .epv-stagewrap                  centres the stage and clips what overflows
 *     .epv-stage [data-frame-ms]    the frame; its time is written before any medium is moved
 *       .epv-layerbox               one for each shown video layer, bottom layer first
 *         .epv-animate | canvas.esc [data-fx] | .epv-ai | .epv-fxbox > .epv-maskbox
 *           .epv-role > .epv-shot > video.epv-media + img.epv-media    twice; .epv-media--fit on the main layer
 *                                 [aria-busy=true]                   a photo that is not sharp yet
 *           .epv-role > .epv-flashveil, canvas.epv-atmos
 *           .epv-veil, placeholders
 *       .epv-frameveil              shades what lies outside the frame
 *       .epv-text > .epv-inkbox [data-fx] > .epv-pill > .epv-ink [data-gradient] | .epv-cappop | .epv-capline
 *       svg.epv-filters             filter definitions
 *       .epv-guide, .epv-aspectguide, .epv-empty
 * ```
 *
 * While the stage has the class `epv-capturing`, handles, knobs, guides and selection outlines are hidden.
 */
export const STAGE_CLASS = 'epv-stage'

export interface EditorPreviewProps {
  comp: CompositionStore
  playback: PlaybackClock
  /** A bare player: nothing can be selected or edited. */
  playerMode?: boolean
  /** This preview makes no sound. */
  muted?: boolean
}

export interface EditorPreviewEmits {
  /** The placeholder of a missing file was clicked. */
  'replace-source': [clipId: string]
  /** The placeholder of a template's open place for media was clicked. */
  'fill-slot': [clipId: string]
  /** A title was double-clicked. */
  'edit-text': [clipId: string]
  /** The preview should leave the layout, and no picture-in-picture window can be had. */
  float: []
  'capture-frame': [frame: { blob: Blob; atMs: number }]
}

export interface Size {
  width: number
  height: number
}

export type RoleName = 'a' | 'b'

export interface Weather {
  layers: AtmosLayerState[]
  boxW: number
  boxH: number
  /** Where its box lies in that of the media. */
  x: number
  y: number
}

/** How a clip looks by itself, whatever it is crossed with. */
export interface ShotLook {
  /** Place and effects of what the clip shows: on the main layer the whole frame, else the box of the layer. */
  style: CSSProperties
  /** Place and grade of its medium in there. */
  shotStyle: CSSProperties
  opacity: number
  atmos: Weather | null
  /** Of white over the whole frame. On other layers the medium itself turns white. */
  flashOpacity: number
}

/** One of the two places for media in a layer; during a transition both show. */
export interface MediaRole extends Omit<ShotLook, 'opacity'> {
  /** Shown in place of the role's video. */
  imageUrl: string | null
  video: HTMLVideoElement | null
}

export interface ShapeView {
  kind: ShapeKind
  shape: ShapeStyle
  gradient: Gradient | null
  effects: LayerEffects | null
  boxW: number
  boxH: number
}

export interface AtmosLayerState {
  type: AtmosKind
  level: number
  clockMs: number
}

export interface AnimationView {
  /** The document to play. */
  doc: string
  width: number
  height: number
  scale: number
  /** A new key starts the animation again. */
  key: string
}

/** What an enabled video layer shows at one moment. Made afresh by every sync. */
export interface PreviewLayer {
  track: { id: string }
  clipId: string | null
  /** 1 is the bottom layer. */
  z: number
  active: boolean
  selected: boolean
  isMain: boolean
  boxStyle: CSSProperties
  /** How many pixels a photo needs along its longer side, to be sharp here and in captures. */
  photoSide: number
  maskStyle: CSSProperties
  fxStyle: CSSProperties
  /** Filter text of the frame's shadows and glows. */
  fxMarkup: string
  shape: ShapeView | null
  /** The value of `data-fx` on the canvas of a shape. */
  fxData: string | undefined
  animate: AnimationView | null
  animateEmpty: boolean
  roleA: MediaRole
  roleB: MediaRole
  veilStyle: CSSProperties | null
  /** Block size of a pixelating transition in percent of the stage height. */
  pixelPct: number
  brokenFile: string | null
  /** Name of a file that this browser can't show, though it can be exported. */
  unplayable: string | null
  aiPending: boolean
  aiKind: 'video' | 'image'
  aiStatus: string
  aiPrompt: string
  slotLabel: string | null
  slotHint: string | null
}

export interface PreviewFilter {
  id: string
  markup: string
}

/** One span of a caption that moves. */
interface CaptionSpan {
  text: string
  className: string
  style: CSSProperties
}

/** What a visible text clip shows at one moment. */
export interface PreviewText {
  clipId: string
  selected: boolean
  /** Has a gradient or effects, and no soft shadow then. */
  styled: boolean
  outerStyle: CSSProperties
  inkBoxStyle: CSSProperties
  pillStyle: CSSProperties
  inkStyle: CSSProperties
  /** The value of `data-gradient` and of `data-fx`. */
  gradientJson: string | undefined
  fxData: string | undefined
  filters: PreviewFilter[]
  content: string
  caption: { style: string; lineStyle: CSSProperties; spans: CaptionSpan[] } | null
}
