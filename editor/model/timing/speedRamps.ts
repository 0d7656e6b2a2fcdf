/*
 * Holds the ready-made speed curves as a fixed table, built from short pairs of position and
 * speed. Positions run from 0 to 1 of the clip's length, and speeds are factors of normal. Curves
 * are recognised by their values and smooth flag, so after a change here a curve with the old
 * values may no longer match.
 */
import type { SpeedCurve } from '../types'

export interface SpeedRamp {
  key: string
  label: string
  hint: string
  curve: SpeedCurve
}

type Point = [atPct: number, speed: number]

/**
 * With `smooth` the speed eases between neighbouring points, else it runs in straight lines.
 */
const ramp = (key: string, label: string, hint: string, smooth: boolean, ...points: Point[]): SpeedRamp => ({
  key,
  label,
  hint,
  curve: { points: points.map(([atPct, speed]) => ({ atPct, speed })), smooth },
})

/**
 * Matching takes the first ramp that fits, so of two with equal curves only the earlier key would
 * be found.
 */
export const SPEED_RAMPS: readonly SpeedRamp[] = [
  ramp('normal', 'Normal', 'One steady speed', false, [0, 1], [1, 1]),
  ramp('slow-down', 'Fast → slow', 'Opens quick, settles into the moment', true, [0, 3], [1, 0.4]),
  ramp('speed-up', 'Slow → fast', 'Eases in, then takes off', true, [0, 0.4], [1, 3]),
  ramp(
    'hero',
    'Hold the middle',
    'Races in, lingers on the beat, races out',
    true,
    [0, 3],
    [0.35, 0.35],
    [0.65, 0.35],
    [1, 3],
  ),
  ramp(
    'surge',
    'Surge in the middle',
    'Calm either side, quick through the centre',
    true,
    [0, 0.5],
    [0.5, 3.5],
    [1, 0.5],
  ),
  ramp('flash-in', 'Flash in', 'A blink at the start, then normal', true, [0, 4], [0.22, 1], [1, 1]),
  ramp('flash-out', 'Flash out', 'Normal, then snaps away at the end', true, [0, 1], [0.78, 1], [1, 4]),
  ramp(
    'stutter',
    'Jump cut',
    'Alternates quick and slow for a beat-cut feel',
    false,
    [0, 2.6],
    [0.25, 0.5],
    [0.5, 2.6],
    [0.75, 0.5],
    [1, 2.6],
  ),
]
