export interface Footage {
  seconds: number
  width: number
  height: number
  fps?: number
  keyframeEvery?: number
  /** Blue and red difference of the whole picture, to tell clips apart; 128 is grey. */
  hue?: [number, number]
  codec?: string
  /** How many columns a frame writes its number into. */
  frameBits: number
}
