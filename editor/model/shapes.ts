/*
 * Data for the shapes a user can insert, and a lookup into it. `SHAPE_KINDS` names the basic kinds
 * for display, while `SHAPE_PRESETS` holds ready-made styles, of which several can share one kind.
 * `shapePreset` turns a stored or chosen string into one of those presets and never comes back
 * empty.
 */
import type { ClipShape, ShapeKind } from './types'

export const SHAPE_KINDS: readonly { kind: ShapeKind; label: string; icon: string }[] = [
  { kind: 'rect', label: 'Rect', icon: 'mdi-square-outline' },
  { kind: 'circle', label: 'Circle', icon: 'mdi-circle-outline' },
  { kind: 'triangle', label: 'Triangle', icon: 'mdi-triangle-outline' },
  { kind: 'line', label: 'Line', icon: 'mdi-minus' },
]

export interface ShapePreset {
  key: string
  kind: ShapeKind
  label: string
  icon: string
  /**
   * Sizes are percentages of the canvas, width and height each of its own side: the circle's 18 %
   * of 1920 and 32 % of 1080 are both 345.6 pixels.
   */
  style: Omit<ClipShape, 'kind'>
}

/**
 * Spread first in a style, so that what follows can override it, as the line does with `radiusPct:
 * 50`.
 */
const plain = { strokeColor: null, strokeWidthPct: 0, radiusPct: 0 }

/**
 * The tuple type demands at least one entry, which gives `shapePreset` its last resort.
 */
export const SHAPE_PRESETS: readonly [ShapePreset, ...ShapePreset[]] = [
  {
    key: 'rect',
    kind: 'rect',
    label: 'Rectangle',
    icon: 'mdi-square-outline',
    style: { ...plain, widthPct: 30, heightPct: 18, fill: '#0D44E1' },
  },
  {
    key: 'circle',
    kind: 'circle',
    label: 'Circle',
    icon: 'mdi-circle-outline',
    style: { ...plain, widthPct: 18, heightPct: 32, fill: '#14B8A9' }, // round on a 16:9 canvas
  },
  {
    key: 'triangle',
    kind: 'triangle',
    label: 'Triangle',
    icon: 'mdi-triangle-outline',
    style: { ...plain, widthPct: 22, heightPct: 34, fill: '#F5B914' },
  },
  {
    key: 'line',
    kind: 'line',
    label: 'Line',
    icon: 'mdi-minus',
    style: { ...plain, widthPct: 30, heightPct: 0.8, fill: '#FFFFFF', radiusPct: 50 },
  },
  {
    key: 'glass',
    kind: 'rect',
    label: 'Glass panel',
    icon: 'mdi-square-rounded-outline',
    style: {
      widthPct: 34,
      heightPct: 24,
      fill: '#FFFFFF2E',
      strokeColor: '#FFFFFF99',
      strokeWidthPct: 0.22,
      radiusPct: 14,
      gradient: {
        type: 'linear',
        angleDeg: 160,
        stops: [
          { offset: 0, color: '#FFFFFF59' },
          { offset: 1, color: '#FFFFFF14' },
        ],
      },
      effects: {
        innerGlow: { color: '#FFFFFF', opacity: 0.5, sizePct: 1.4, spreadPct: 0 },
        dropShadow: { color: '#000000', opacity: 0.35, xPct: 0, yPct: 0.9, blurPct: 2.2 },
      },
    },
  },
]

/** The preset of a key, else the first of that kind, else the first of all. */
export function shapePreset(keyOrKind: string): ShapePreset {
  // Keys go before kinds: 'rect' is the kind of two presets, and the key picks the plain
  // rectangle.
  return (
    SHAPE_PRESETS.find(preset => preset.key === keyOrKind) ??
    SHAPE_PRESETS.find(preset => preset.kind === keyOrKind) ??
    SHAPE_PRESETS[0]
  )
}
