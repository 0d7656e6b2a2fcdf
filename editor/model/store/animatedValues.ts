import type { AudioEq, Easing, Gradient, LayerEffects, ShapeStyle } from '../types'

/** Values that an edit of a moving clip can set. */
export interface AnimatedValues {
  xPct?: number
  yPct?: number
  scale?: number
  rotateDeg?: number
  opacity?: number
  fontSizePct?: number
  volume?: number
  color?: string
  gradient?: Gradient | null
  effects?: LayerEffects
  shape?: Partial<ShapeStyle>
  eq?: AudioEq | null
}

/** One keyframe as the keyframe panel lists it. */
export interface KeyframeRow {
  atMs: number
  index: number
  last: boolean
  easing: Easing
  /** Labels of the parts that have their own easing here. */
  ownLabels: string[]
  parts: KeyframePart[]
}

export interface KeyframePart {
  key: string
  label: string
  editor: 'slider' | 'position' | 'color' | 'gradient' | 'tab'
  range?: { min: number; max: number; step: number; unit: string }
  /** The inspector tab that edits this part. */
  tab?: 'eq' | 'edit' | 'color'
  value: unknown
  display: string
  easing: Easing
  own: boolean
}
