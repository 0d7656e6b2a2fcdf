import type {
  AudioEq,
  ClipFrame,
  ClipShape,
  ClipText,
  ClipTransform,
  ClipTransition,
  Easing,
  EasingCurve,
  FadeCurve,
  FxSpan,
  Keyframe,
  LegacyFx,
  LookEffect,
  SourceType,
  SpeedCurve,
  TemplateSlot,
  TrackKind,
} from '../types'

/** All that is seen and heard, for a renderer that knows nothing of the editor. Times are whole milliseconds. */
export interface RenderPayload {
  width: number
  height: number
  fps: number
  tracks: { id: string; kind: TrackKind; isMain: boolean }[]
  clips: PayloadClip[]
}

export interface PayloadClip {
  id: string
  trackId: string
  sourceType: SourceType
  orgFileId?: string
  mimeType?: string
  startMs: number
  durationMs: number
  inMs: number
  volume: number
  muted: boolean
  opacity: number
  speed: number
  reversed?: true
  alphaVideo?: true
  speedCurve?: SpeedCurve
  fadeInMs: number
  fadeOutMs: number
  fadeInCurve: FadeCurve
  fadeOutCurve: FadeCurve
  transform: ClipTransform | null
  keyframes: PayloadKeyframe[] | null
  eq: AudioEq | null
  /** Three tables of 33 output values, and a 4 × 5 colour matrix. */
  colorGrade?: { lutR: number[]; lutG: number[]; lutB: number[]; matrix: number[] }
  effects: LookEffect[] | null
  frame: ClipFrame | null
  fx: FxSpan[]
  fxIn: LegacyFx | null
  fxOut: LegacyFx | null
  text: ClipText | null
  shape: ClipShape | null
  slot: TemplateSlot | null
  transitionAfter: ClipTransition | null
}

export interface PayloadKeyframe extends Omit<Keyframe, 'eases' | 'hold' | 'grade'> {
  /** The curve, sampled as a flat list of x, y pairs. */
  table?: readonly number[]
  eases?: Record<string, Easing & { curve?: EasingCurve; table?: readonly number[] }>
}
