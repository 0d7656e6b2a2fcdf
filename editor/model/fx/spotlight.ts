import { num } from '../numbers'

/** A pool of light that wanders about the middle of a darkened picture. */
export const ATMOS_POOLS = {
  spotlight: {
    /** Diameter at full strength, as a part of the frame's shorter side. */
    size: 0.78,
    /** Reach of the wandering, as parts of the frame's width and height, and its periods in seconds. */
    driftX: 0.16,
    driftY: 0.06,
    periodX: 11,
    periodY: 7,
    /** Brightness that is left outside at full strength. */
    floor: 0.28,
  },
} as const

const pool = ATMOS_POOLS.spotlight

/** The pool's diameter in pixels. */
export function spotlightPoolSize(frameWidth: number, frameHeight: number, amount: number): number {
  return Math.max(8, Math.round(Math.min(frameWidth, frameHeight) * pool.size * (0.7 + 0.3 * amount)))
}

/** The pool's centre as parts of the frame's width and height. */
export function spotlightCentre(seconds: number): { x: number; y: number } {
  return {
    x: 0.5 + pool.driftX * Math.sin((2 * Math.PI * seconds) / pool.periodX),
    y: 0.5 + pool.driftY * Math.sin((2 * Math.PI * seconds) / pool.periodY + 1),
  }
}

/** The top left corner, in pixels, of a pool picture of that diameter. */
export function spotlightCentreExpr(
  time: string,
  frameWidth: number,
  frameHeight: number,
  poolSize: number,
): { x: string; y: string } {
  const wander = (drift: number, period: number, phase: string, size: number) =>
    `(0.5+${num(drift, 6)}*sin(2*PI*${time}/${num(period, 6)}${phase}))*${num(size)}-${num(poolSize / 2, 1)}`
  return {
    x: wander(pool.driftX, pool.periodX, '', frameWidth),
    y: wander(pool.driftY, pool.periodY, '+1', frameHeight),
  }
}
