/*
 * Turns a clip's keyframes into labelled rows of text for the panel, each with a flag for whether
 * the property changes. The composition store supplies the volume, EQ, transform, shape, fill and
 * effects at the given time, while the keyframes decide which optional rows appear and which are
 * animated. Audio clips get their own two rows; other kinds share position and size, then add what
 * applies to them.
 */
import { inTimeOrder } from '../../model/motion/keyframes'
import { EQ_BANDS, isFlatEq } from '../../model/sound/eq'
import type { CompositionStore } from '../../model/store'
import { sameContent } from '../../model/store/copies'
import type { AudioEq, EditorClip, Keyframe, LayerEffects } from '../../model/types'
import { SHADOW_NAMES } from '../style/layerEffectParts'
import type { MotionKind } from './clipKeyframes'

interface PlayheadRow {
  label: string
  value: string
  animated: boolean
}

const whole = (value: number) => String(Math.round(value))
const percent = (part: number) => `${Math.round(part * 100)}%`

/** What an EQ does, in a few words. */
export function eqSummary(eq: AudioEq | null): string {
  if (!eq || isFlatEq(eq)) return 'Flat'
  const parts: string[] = []
  if (eq.lowCutHz) parts.push(`HP ${Math.round(eq.lowCutHz)}`)
  // Rounds to a tenth of a kilohertz: 12,345 Hz becomes 123, then 12.3k.
  if (eq.highCutHz) parts.push(`LP ${Math.round(eq.highCutHz / 100) / 10}k`)
  // Boosts and cuts compete by size alone, so -4 dB beats +3 dB. The sort works on a copy and
  // leaves the clip's bands in order.
  const strongest = eq.bands.toSorted((a, b) => Math.abs(b.gainDb) - Math.abs(a.gainDb))[0]
  if (strongest && Math.abs(strongest.gainDb) >= 0.5) {
    const { hz, gainDb } = strongest
    const label = EQ_BANDS.find(band => band.hz === hz)?.label ?? String(hz)
    parts.push(`${label} ${gainDb > 0 ? '+' : ''}${gainDb.toFixed(1)}`)
  }
  // Nothing may be worth naming, for instance when the strongest band is under 0.5 dB; the empty
  // text then reads as flat.
  return parts.join(' · ') || 'Flat'
}

function effectNames(effects: LayerEffects | null | undefined): string {
  const visible = SHADOW_NAMES.filter(({ key }) => (effects?.[key]?.opacity ?? 0) > 0.001)
  return visible.map(({ label }) => label).join(', ') || 'None'
}

/** What the animated properties of a clip are worth at a time on the timeline. */
export function playheadRows(
  comp: CompositionStore,
  clip: EditorClip,
  kind: MotionKind,
  atMs: number,
): PlayheadRow[] {
  // The opacity lookup and every "first keyframe" below rely on this order.
  const keyframes = inTimeOrder(clip.keyframes)

  // A property moves when at least two keyframes carry it and their values spread by more than
  // 0.001. Values of 20 and 80 move, 0.5 and 0.5 don't, and a single keyed value never does.
  const moves = (read: (keyframe: Keyframe) => number | undefined) => {
    const values = keyframes.flatMap(keyframe => read(keyframe) ?? [])
    return values.length > 1 && Math.max(...values) - Math.min(...values) > 0.001
  }
  // For values that can't be subtracted, such as colours and EQs. Comparing with the first is
  // enough; an empty or single list gives false.
  const varies = (values: readonly unknown[]) => values.some(value => !sameContent(value, values[0]))
  // Drops only undefined. A null stays in the list, since it can be a keyed value that differs
  // from the others.
  const keyed = <K extends keyof Keyframe>(key: K) =>
    keyframes.flatMap(keyframe => (keyframe[key] === undefined ? [] : [keyframe[key]]))

  if (kind === 'audio') {
    const eqs = keyed('eq')
    return [
      {
        label: 'Volume',
        value: percent(comp.volumeAtPlayhead(clip, atMs)),
        animated: moves(({ volume }) => volume),
      },
      {
        label: 'EQ',
        value: eqs.length > 0 ? eqSummary(comp.eqAtPlayhead(clip, atMs)) : '—',
        animated: varies(eqs),
      },
    ]
  }

  const { xPct, yPct, scale, rotateDeg = 0 } = comp.transformAtPlayhead(clip, atMs)
  const rows: PlayheadRow[] = [
    {
      label: 'Position',
      value: `${whole(xPct)}% , ${whole(yPct)}%`,
      animated: moves(keyframe => keyframe.xPct) || moves(keyframe => keyframe.yPct),
    },
    {
      label: kind === 'zoom' ? 'Zoom' : 'Size',
      value: percent(scale),
      animated: moves(keyframe => keyframe.scale),
    },
  ]
  const add = (label: string, value: string, animated: boolean) => rows.push({ label, value, animated })

  if (kind !== 'zoom') {
    // A keyed rotation keeps its row even at 0°, so the row doesn't vanish as the playhead passes
    // through zero.
    if (Math.abs(rotateDeg) > 0.05 || keyed('rotateDeg').length > 0) {
      add(
        'Rotation',
        `${Math.round(rotateDeg * 10) / 10}°`,
        moves(keyframe => keyframe.rotateDeg),
      )
    }
    const withOpacity = keyframes.filter(({ opacity }) => opacity !== undefined)
    // Keyframe times count from the clip's start, so the timeline time is shifted first: 3000 in a
    // clip that starts at 1000 is 2000. Before the first keyed opacity, that first one is used.
    const shown = withOpacity.findLast(keyframe => keyframe.atMs <= atMs - clip.startMs) ?? withOpacity[0]
    if (shown)
      add(
        'Opacity',
        percent(shown.opacity ?? 1),
        moves(({ opacity }) => opacity),
      )
  }
  if (kind === 'text') {
    const [size] = keyed('fontSizePct')
    if (size !== undefined)
      add(
        'Text size',
        `${size.toFixed(1)}%`,
        moves(({ fontSizePct }) => fontSizePct),
      )
    const colors = keyed('color')
    if (colors[0]) add('Colour', colors[0].toUpperCase(), varies(colors))
  }
  if (kind === 'shape' && keyed('shape').length > 0) {
    // Null shapes are left out of the comparisons, though they count for showing the rows.
    const styles = keyed('shape').flatMap(style => style ?? [])
    const style = comp.shapeAtPlayhead(clip, atMs)
    add(
      'Shape size',
      style ? `${style.widthPct.toFixed(1)}% × ${style.heightPct.toFixed(1)}%` : '—',
      varies(styles.map(({ widthPct, heightPct }) => [widthPct, heightPct])),
    )
    add('Fill', style?.fill?.toUpperCase() ?? 'None', varies(styles.map(({ fill }) => fill ?? '')))
    // One outlined keyframe is enough for the row, which reads "None" where the playhead has no
    // outline.
    if (styles.some(({ strokeColor }) => strokeColor)) {
      add(
        'Outline',
        style?.strokeColor ? `${style.strokeWidthPct.toFixed(1)} ${style.strokeColor.toUpperCase()}` : 'None',
        varies(styles.map(({ strokeColor, strokeWidthPct }) => [strokeColor, strokeWidthPct])),
      )
    }
  }
  const isStyled = kind === 'text' || kind === 'shape'
  if (isStyled && keyframes.some(({ gradient }) => gradient)) {
    const { gradient } = comp.fillAtPlayhead(clip, atMs)
    add(
      'Gradient',
      gradient ? `${gradient.type}, ${gradient.stops.length} colours` : 'Flat',
      varies(keyframes.map(keyframe => keyframe.gradient ?? null)),
    )
  }
  // Effects may sit on the keyframe itself or within its frame; the keyframe's own come first.
  if (keyframes.some(({ effects, frame }) => effects ?? frame?.effects)) {
    add(
      'Shadow & glow',
      effectNames(
        isStyled ? comp.layerEffectsAtPlayhead(clip, atMs) : comp.frameAtPlayhead(clip, atMs)?.effects,
      ),
      varies(keyframes.map(({ effects, frame }) => effects ?? frame?.effects ?? null)),
    )
  }
  return rows
}
