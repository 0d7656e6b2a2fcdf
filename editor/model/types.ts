/**
 * The records of an edited project. Times are whole milliseconds: on the timeline for layers and clips,
 * counted from the clip's start for keyframes and timed effects. Fields ending in `Pct` are percent of the
 * canvas. Optional fields are absent, not null, unless their type says so.
 */

import type { CaptionSets } from './store/captionSegments'
import type { CaptionStyle } from './text/captionLooks'

// ---- Project ----

export type AspectKey = '16:9' | '9:16' | '1:1' | '4:5' | '21:9'

export interface EditorComposition {
  width: number
  height: number
  fps: number
  /** Further deliveries rendered beside the main one. */
  extraAspects: AspectKey[]
  /** Top layer first; among video layers the first is drawn in front. */
  tracks: EditorTrack[]
  /** The clips of every layer, in no particular order. */
  clips: EditorClip[]
  /** The magnetic timeline: the main track is kept without gaps. */
  snapMode: boolean
  cloudSync: boolean
  /** All media ever added to the project, on the timeline or not. */
  shelf?: ShelfItem[]
  /** Also of the languages that don't show; absent when the captions have none. */
  captions?: CaptionSets
}

export type TrackKind = 'video' | 'audio' | 'text'

export interface EditorTrack {
  id: string
  kind: TrackKind
  label: string
  isMain?: boolean
  /** Row height in the timeline, in pixels. */
  height?: number
  disabled?: boolean
  /** Made by an operation of its own accord; removed again once it is empty. */
  autoCreated?: boolean
}

export type SourceType = 'file' | 'ai-video' | 'ai-image' | 'ai-voice' | 'animate' | 'text' | 'shape'

export interface EditorClip {
  id: string
  trackId: string
  sourceType: SourceType
  /** A workspace file id, or a "local:", "pending-" or "music:" form of it. */
  orgFileId?: string
  srcUrl?: string
  mimeType?: string
  /** Length of the source; `NO_LENGTH_LIMIT` for stills, absent when unknown. */
  srcDurationMs?: number
  label?: string
  startMs: number
  durationMs: number
  inMs: number
  volume: number
  muted: boolean
  opacity: number
  transitionAfter: ClipTransition | null
  /** False when the file is known to have no sound. */
  hasAudio?: false
  audioDetached?: true
  linkGroupId?: string
  compoundId?: string
  speed?: number
  speedCurve?: SpeedCurve
  reversed?: true
  fadeInMs?: number
  fadeOutMs?: number
  fadeInCurve?: FadeCurve
  fadeOutCurve?: FadeCurve
  eq?: AudioEq
  color?: ColorGrade
  frame?: ClipFrame
  transform?: ClipTransform
  keyframes?: Keyframe[]
  animatedKeys?: string[]
  effects?: LookEffect[]
  fx?: FxSpan[]
  /** Only in projects of earlier versions; loading turns them into `fx`. */
  fxIn?: LegacyFx
  fxOut?: LegacyFx
  text?: ClipText
  isCaption?: true
  /** When the line of this caption was written, by which those of the other languages know it. */
  captionLine?: { startMs: number; endMs: number }
  shape?: ClipShape
  slot?: TemplateSlot
  ai?: AiBlockState
  animate?: AnimateBlock
  alphaVideo?: true
  voice?: VoiceBlock
  voiceCleanup?: VoiceCleanup
  unresolved?: UnresolvedSource
}

export interface ShelfItem {
  orgFileId: string
  srcUrl?: string
  mimeType?: string
  durationMs?: number
  label?: string
  hasAudio?: false
}

/** What callers hand to the store to make a clip of a file, or to give a block its media. */
export interface MediaItem {
  orgFileId: string
  srcUrl: string
  mimeType: string
  durationMs?: number
  label?: string
  hasAudio?: boolean
}

export interface MediaRef {
  orgFileId: string
  displayName: string
  mimeType: string
  sizeBytes: number
}

/** The saved project document. */
export interface SaveSnapshot {
  composition: EditorComposition
  mediaRefs: MediaRef[]
}

// ---- Movement in time ----

export type EasingName = 'linear' | 'ease-in' | 'ease-out' | 'ease-in-out' | 'hold' | 'custom'

/** The inner control points of a cubic Bézier from (0, 0) to (1, 1), each within 0..1. */
export interface EasingCurve {
  x1: number
  y1: number
  x2: number
  y2: number
}

export interface Easing {
  easing: EasingName
  curve?: EasingCurve
}

/** A value that is absent is not keyed here. The easing rules the stretch up to the next keyframe. */
export interface Keyframe extends Easing {
  atMs: number
  xPct?: number
  yPct?: number
  scale?: number
  rotateDeg?: number
  opacity?: number
  fontSizePct?: number
  color?: string
  gradient?: Gradient | null
  effects?: LayerEffects | null
  shape?: ShapeStyle
  frame?: ClipFrame | null
  volume?: number
  eq?: AudioEq
  grade?: ColorGrade
  /** Easings of single channels, in place of the keyframe's own. */
  eases?: Record<string, Easing>
  /** Channels that stand still from here; the older form of an own "hold" easing. */
  hold?: string[]
}

export interface SpeedCurve {
  points: { atPct: number; speed: number }[]
  smooth: boolean
  /** Where a cut left only a part of a ramp: all of it, and between which of its positions the clip plays. */
  whole?: Pick<SpeedCurve, 'points' | 'smooth'> & { from: number; to: number }
}

export type FadeCurve = 'linear' | 'exponential' | 'logistic'

export interface ClipTransition {
  type: string
  durationMs: number
}

/** One timed effect inside a clip. */
export interface FxSpan extends Easing {
  id: string
  type: string
  startMs: number
  durationMs: number
  params: Record<string, FxParamValue>
  /** Where a cut left only a part of the effect: its own time, which reaches beyond the clip. */
  whole?: { startMs: number; durationMs: number }
}

export type FxParamValue = number | string | boolean

export interface LegacyFx {
  type: string
  durationMs: number
}

// ---- Look ----

export interface CurvePoint {
  x: number
  y: number
}

export interface GradeCurves {
  master: CurvePoint[]
  r: CurvePoint[]
  g: CurvePoint[]
  b: CurvePoint[]
}

/** Seven sliders within −1..1, neutral at 0, and tone curves. */
export interface ColorGrade {
  exposure: number
  contrast: number
  saturation: number
  temperature: number
  tint: number
  highlights: number
  shadows: number
  curves?: GradeCurves
}

export interface LookEffect {
  type: string
  amount: number
  /** Shadow and highlight colour of a duotone. */
  colors?: [string, string]
}

export interface ClipTransform {
  xPct: number
  yPct: number
  /** Main layer: 1 fills the canvas. Elsewhere: the width as a fraction of the canvas width. */
  scale: number
  rotateDeg?: number
}

export interface Gradient {
  type: 'linear' | 'radial' | 'conic'
  angleDeg: number
  stops: { offset: number; color: string }[]
}

/** Lengths are percent of the picture height. */
export interface LayerShadow {
  color: string
  opacity: number
  xPct: number
  yPct: number
  blurPct: number
}

export interface LayerGlow {
  color: string
  opacity: number
  sizePct: number
  spreadPct: number
}

export interface LayerEffects {
  dropShadow?: LayerShadow | null
  innerShadow?: LayerShadow | null
  outerGlow?: LayerGlow | null
  innerGlow?: LayerGlow | null
}

export interface ClipFrame {
  shape: 'circle' | 'rounded' | 'rect'
  radiusPct?: number
  borderWidth: number
  borderColor: string
  effects?: LayerEffects
}

// ---- Text and shapes ----

export interface ClipText {
  content: string
  /** Percent of the frame height. */
  fontSizePct: number
  color: string
  xPct: number
  yPct: number
  align: 'left' | 'center' | 'right'
  bold: boolean
  italic: boolean
  background: string | null
  fontFamily?: string
  gradient?: Gradient | null
  effects?: LayerEffects
  captionAnim?: CaptionAnim
}

export interface CaptionWord {
  text: string
  startMs: number
  endMs: number
  xEm: number
  wEm: number
  emoji?: boolean
}

/** A caption that moves word by word. */
export interface CaptionAnim {
  style: Exclude<CaptionStyle, 'classic'>
  highlight: string
  words: CaptionWord[]
  lineWEm: number
}

export type ShapeKind = 'rect' | 'circle' | 'triangle' | 'line'

/** The part of a shape that keyframes can animate. */
export interface ShapeStyle {
  widthPct: number
  heightPct: number
  fill: string | null
  strokeColor: string | null
  strokeWidthPct: number
  radiusPct: number
}

export interface ClipShape extends ShapeStyle {
  kind: ShapeKind
  gradient?: Gradient | null
  effects?: LayerEffects
  /** The edge that the position marks, and that stands still while the size changes. */
  anchor?: 'left' | 'center' | 'right'
  anchorY?: 'top' | 'center' | 'bottom'
}

// ---- Sound ----

export interface AudioEq {
  bands: { hz: number; gainDb: number; q?: number }[]
  lowCutHz?: number
  highCutHz?: number
  gainDb?: number
}

// ---- Blocks that wait for their media ----

export interface AiBlockState {
  prompt: string
  status: 'empty' | 'generating' | 'error'
  error?: string
  mode: 'continuous' | 'independent'
  aspect?: '16:9' | '9:16' | '1:1' | '4:3' | '3:4' | '3:2' | '2:3'
  resolution?: '480p' | '720p' | '1080p' | '1k' | '2k'
  quality?: 'standard' | 'high'
}

export interface AnimateAsset {
  token: string
  mediaId: string
  name: string
  kind: 'image' | 'video'
  mimeType: string
  url: string
  durationMs?: number
  /** In pixels, once known. */
  width?: number
  height?: number
}

export interface AnimateMessage {
  id: string
  at: number
  role: 'user' | 'assistant' | 'event'
  text: string
  error?: boolean
}

export interface AnimateBlock {
  html: string
  width: number
  height: number
  fps: number
  durationMs: number
  assets: AnimateAsset[]
  transcript: AnimateMessage[]
  status: 'empty' | 'thinking' | 'ready' | 'rendering'
  error: string | null
  renders: number
  renderedHtml?: string
  renderedAt?: number
}

export type VoiceMode = 'neutral' | 'energetic' | 'calm' | 'sympathetic' | 'serious' | 'excited' | 'whisper'

export interface VoiceCastMember {
  id: string
  name: string
  voiceId: string
  voiceName: string
  provider: string
  mode: VoiceMode
  speed: number
}

export interface VoiceScriptLine {
  id: string
  characterId: string
  text: string
  mode?: VoiceMode
  startMs?: number
  pauseAfterMs?: number
}

export interface VoiceBlock {
  status: 'empty' | 'generating' | 'done' | 'error'
  error?: string
  source: 'manual' | 'prompt' | 'video' | 'recording'
  prompt?: string
  instruction?: string
  cleanup?: 'verbatim' | 'natural' | 'polished'
  fit: 'none' | 'speed'
  cast: VoiceCastMember[]
  script: VoiceScriptLine[]
  recordingOrgFileId?: string
  recordingUrl?: string
  generatedDurationMs?: number
  linkedClipId?: string
}

export interface VoiceCleanup {
  originalOrgFileId: string
  originalStreamPath?: string
  cleanedOrgFileId: string
  cleanedStreamPath: string
  strength: 'light' | 'standard' | 'strong'
  /** True while the clip plays the file as it was before. */
  bypass: boolean
  noiseFloorBeforeDb: number | null
  noiseFloorAfterDb: number | null
}

export interface UnresolvedSource {
  fileName: string
  reason: 'missing' | 'upload-failed'
}

export interface TemplateSlot {
  key: string
  label: string
  kind: 'media' | 'text'
  hint?: string
}
