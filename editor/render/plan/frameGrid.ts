/**
 * The frames of a timeline. Everything seen begins and ends on whole frames, each at the one nearest to its
 * time, so that roundings never add up over many cuts.
 */
export class FrameGrid {
  constructor(readonly fps: number) {}

  get frameMs(): number {
    return 1000 / this.fps
  }

  frameAt(ms: number): number {
    return Math.round((ms * this.fps) / 1000)
  }

  msAt(frame: number): number {
    return (frame * 1000) / this.fps
  }
}
