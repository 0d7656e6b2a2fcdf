/*
 * Turns a clip's keyframes into rows for display, reading the clip without changing it.
 * `audioParts` or `pictureParts` describes the candidate properties, each with a test for whether
 * it is animated and a reader for its value. `keyframeRows` filters these once for the whole clip,
 * then runs the readers on every keyframe, so all rows have the same parts in the same order.
 * Values leave here in the units of the sliders, for example percent instead of a factor.
 */
import { layerEffectsLabel } from '../look/layerEffects'
import { channelEasing, hasOwnChannelEasing, inTimeOrder } from '../motion/keyframes'
import { isFlatEq } from '../sound/eq'
import type { EditorClip, Keyframe } from '../types'
import type { KeyframePart, KeyframeRow } from './animatedValues'

/** What a row shows of one animated property. */
interface Part extends Pick<KeyframePart, 'key' | 'label' | 'editor' | 'range' | 'tab'> {
  /**
   * Decided over all keyframes together, whereas `read` looks at one.
   */
  isOn: boolean
  read(keyframe: Keyframe): { value: unknown; display: string }
}

/** Values nearer than this are the same. */
const SAME = 1e-6

/**
 * Rounds to one decimal and drops a trailing zero: 12.34 becomes "12.3" and 12.04 becomes "12".
 */
const tenths = (value: number) => String(Math.round(value * 10) / 10)
const percent = (value: number) => `${tenths(value)}%`
const sliderRange = (min: number, max: number, step: number, unit: string) => ({ min, max, step, unit })

function percentPart(value: number): { value: number; display: string } {
  return { value, display: percent(value) }
}

/**
 * Keyframes that do not set the key are skipped, while a value of 0 still counts. Opacities of 1
 * and 1 do not vary, 1 and 0.5 do, and a single value cannot.
 */
function varies(
  keyframes: Keyframe[],
  key: 'xPct' | 'yPct' | 'scale' | 'rotateDeg' | 'opacity' | 'fontSizePct',
) {
  const values = keyframes.flatMap(keyframe => keyframe[key] ?? [])
  return values.length > 1 && Math.max(...values) - Math.min(...values) > SAME
}

function audioParts(clip: EditorClip, keyframes: Keyframe[]): Part[] {
  return [
    {
      key: 'volume',
      label: 'Volume',
      editor: 'slider',
      range: sliderRange(0, 200, 1, '%'),
      isOn: keyframes.some(({ volume }) => volume !== undefined),
      // A keyframe without a volume shows the clip's. The factor becomes percent, so 0.5 reads as
      // "50%" and the limit of 2 meets the slider's end at 200.
      read: ({ volume }) => percentPart((volume ?? clip.volume) * 100),
    },
    {
      key: 'eq',
      label: 'EQ',
      editor: 'tab',
      tab: 'eq',
      isOn: keyframes.some(({ eq }) => eq !== undefined),
      read: ({ eq }) => ({ value: eq ?? null, display: isFlatEq(eq) ? 'Flat' : 'Shaped' }),
    },
  ]
}

/**
 * Two tests decide what is animated. Place, size, rotation, opacity and text size are in every
 * sampled keyframe, so being present proves nothing: they must be marked in `animatedKeys` or
 * differ between keyframes. The remaining properties are sampled only once keyed, so being present
 * is enough.
 */
function pictureParts(clip: EditorClip, keyframes: Keyframe[], layerKind: string, isMain: boolean): Part[] {
  const animated = new Set(clip.animatedKeys)
  const isKeyed = (key: keyof Keyframe) => keyframes.some(keyframe => keyframe[key] !== undefined)
  // Must match the key that `updateKeyframeAt` marks, which also depends on `isMain`.
  const sizeKey = isMain ? 'zoom' : 'size'
  return [
    {
      key: 'position',
      label: 'Position',
      editor: 'position',
      range: sliderRange(-50, 150, 0.5, '%'),
      isOn: animated.has('position') || varies(keyframes, 'xPct') || varies(keyframes, 'yPct'),
      // The centre, 50 % each way, stands in for a missing coordinate.
      read: ({ xPct = 50, yPct = 50 }) => ({
        value: { xPct, yPct },
        display: `${percent(xPct)} · ${percent(yPct)}`,
      }),
    },
    {
      key: sizeKey,
      label: isMain ? 'Zoom' : 'Size',
      editor: 'slider',
      range: sliderRange(isMain ? 100 : 5, 400, 1, '%'),
      isOn: animated.has(sizeKey) || varies(keyframes, 'scale'),
      read: ({ scale = 1 }) => percentPart(scale * 100),
    },
    {
      key: 'rotation',
      label: 'Rotation',
      editor: 'slider',
      range: sliderRange(-180, 180, 1, '°'),
      isOn: !isMain && (animated.has('rotation') || varies(keyframes, 'rotateDeg')),
      // The main picture does not rotate, so its row stays off even if a keyframe holds an angle.
      read: ({ rotateDeg = 0 }) => ({ value: rotateDeg, display: `${tenths(rotateDeg)}°` }),
    },
    {
      key: 'opacity',
      label: 'Opacity',
      editor: 'slider',
      range: sliderRange(5, 100, 1, '%'),
      isOn: animated.has('opacity') || varies(keyframes, 'opacity'),
      read: ({ opacity }) => percentPart((opacity ?? clip.opacity) * 100),
    },
    {
      key: 'textSize',
      label: 'Text size',
      editor: 'slider',
      range: sliderRange(1, 40, 0.1, '%'),
      isOn: layerKind === 'text' && (animated.has('textSize') || varies(keyframes, 'fontSizePct')),
      // The font size is already in percent and is not multiplied by 100, unlike scale and
      // opacity.
      read: ({ fontSizePct }) => percentPart(fontSizePct ?? clip.text?.fontSizePct ?? 0),
    },
    {
      key: 'color',
      label: layerKind === 'shape' ? 'Fill' : 'Colour',
      editor: 'color',
      isOn: isKeyed('color'),
      read: ({ color }) => ({ value: color ?? null, display: color?.toUpperCase() ?? '—' }),
    },
    {
      key: 'gradient',
      label: 'Gradient',
      editor: 'gradient',
      range: sliderRange(0, 360, 1, '°'),
      isOn: isKeyed('gradient'),
      // Null, a keyed absence of gradient, and undefined both read as "Flat".
      read: ({ gradient }) => ({
        value: gradient ?? null,
        display: gradient ? `${Math.round(gradient.angleDeg)}°` : 'Flat',
      }),
    },
    {
      key: 'effects',
      label: 'Shadow & glow',
      editor: 'tab',
      tab: 'edit',
      isOn: isKeyed('effects'),
      read: ({ effects }) => ({ value: effects ?? null, display: layerEffectsLabel(effects) }),
    },
    {
      key: 'shape',
      label: 'Shape',
      editor: 'tab',
      tab: 'edit',
      isOn: isKeyed('shape'),
      read: ({ shape }) => ({
        value: shape ?? null,
        display: shape ? `${percent(shape.widthPct)} × ${percent(shape.heightPct)}` : 'Set',
      }),
    },
    {
      key: 'frame',
      label: 'Frame',
      editor: 'tab',
      tab: 'edit',
      isOn: isKeyed('frame'),
      read: ({ frame }) => ({ value: frame ?? null, display: frame ? 'On' : 'Off' }),
    },
    {
      key: 'grade',
      label: 'Colour grade',
      editor: 'tab',
      tab: 'color',
      isOn: isKeyed('grade'),
      read: ({ grade }) => ({ value: grade ?? null, display: grade ? 'Graded' : 'Base' }),
    },
  ]
}

/** A clip's keyframes for the panel that lists them, each with the properties that move. */
export function keyframeRows(clip: EditorClip, layerKind: string, isMain: boolean): KeyframeRow[] {
  const keyframes = inTimeOrder(clip.keyframes)
  const all =
    layerKind === 'audio' ? audioParts(clip, keyframes) : pictureParts(clip, keyframes, layerKind, isMain)
  // A lone keyframe animates nothing, so its row has no parts even if properties are marked.
  const shown = keyframes.length > 1 ? all.filter(({ isOn }) => isOn) : []

  return keyframes.map((keyframe, index) => {
    // Takes `isOn` and `read` out, so the row holds plain values and no functions. The easing is
    // looked up by the part's key, the same name under which `setPropertyEasing` stores it.
    const parts = shown.map(({ isOn: _isOn, read, ...part }) => ({
      ...part,
      ...read(keyframe),
      easing: channelEasing(keyframe, part.key),
      own: hasOwnChannelEasing(keyframe, part.key),
    }))
    return {
      atMs: keyframe.atMs,
      index,
      last: index === keyframes.length - 1,
      easing: channelEasing(keyframe, ''),
      ownLabels: parts.filter(({ own }) => own).map(({ label }) => label),
      parts,
    }
  })
}
