import { clamp } from '../../model/numbers'

/** Device pixels of a CSS pixel; more than three are not worth drawing. */
export const pixelRatioOf = (view: Window) => clamp(view.devicePixelRatio || 1, 1, 3)
