import type { CSSProperties } from 'vue'
import { gradientCss } from '../../model/look/gradient'
import type { Gradient } from '../../model/types'
import { radians } from '../../render/drawing/canvasGradient'

/** A background ends at its box, but slanted and swung letters don't. */
const ROOM_EM = 0.5

/** Letters filled with a gradient that is laid over their lines, and goes on where they stick out. */
export function gradientInk(gradient: Gradient): CSSProperties {
  return {
    backgroundImage: gradientCss(gradient, placeInRoom(gradient)),
    backgroundClip: 'text',
    WebkitBackgroundClip: 'text',
    color: 'transparent',
    padding: `${ROOM_EM}em`,
    margin: `${-ROOM_EM}em`,
    pointerEvents: 'none', // the label beneath is pressed, and the room is not
  }
}

/** The room makes the gradient's line longer; its colours stay where they would be without. */
function placeInRoom({ type, angleDeg }: Gradient): ((offset: number) => string) | undefined {
  if (type === 'conic') return undefined
  const place = (offset: number, shiftEm: number) =>
    `calc(${(offset * 100).toFixed(1)}% + ${shiftEm.toFixed(3)}em)`
  // From the middle to a corner: between 1 and 1.41 times the room, by the shape of the box.
  if (type === 'radial') return offset => place(offset, -1.2 * ROOM_EM * offset)
  const angle = radians(angleDeg)
  const longerEm = 2 * ROOM_EM * (Math.abs(Math.sin(angle)) + Math.abs(Math.cos(angle)))
  return offset => place(offset, longerEm * (0.5 - offset))
}
