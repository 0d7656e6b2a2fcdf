const STEP_DEG = 15
const CATCH_DEG = 4

/** From −180, left out, to 180. */
const normalised = (degrees: number) =>
  degrees > 180 ? degrees - 360 : degrees <= -180 ? degrees + 360 : degrees

/** How far a layer is turned when its knob points that way from its centre; straight up is 0. */
export function rotationTowards(dx: number, dy: number, inSteps: boolean): number {
  let degrees = normalised((Math.atan2(dy, dx) * 180) / Math.PI + 90)
  if (inSteps) degrees = Math.round(degrees / STEP_DEG) * STEP_DEG
  const rightAngle = Math.round(degrees / 90) * 90
  if (Math.abs(degrees - rightAngle) < CATCH_DEG) degrees = rightAngle
  return Math.round(normalised(degrees) * 10) / 10
}
