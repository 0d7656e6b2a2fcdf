const memoryMs = 30_000

/** Judges how long the rest of some work takes by the speed of the last half minute or so. */
export class Pace {
  #done = 0
  #lastMs: number | null = null
  #recentWork = 0
  #recentMs = 0
  #watchedMs = 0

  constructor(readonly total: number) {}

  /** Counts work that this run did not have to do. */
  skip(amount: number): void {
    this.#done += amount
  }

  /** Answers the time left, once it can be judged. */
  advanceTo(done: number, nowMs = performance.now()): number | undefined {
    // Starting up says nothing of the speed, and neither does a pause, which is a long silence.
    const isStarting = this.#lastMs === null || this.#recentWork === 0
    const passedMs = isStarting ? 0 : Math.min(nowMs - (this.#lastMs ?? nowMs), 5000)
    this.#lastMs = nowMs
    const fading = 0.5 ** (passedMs / memoryMs)
    this.#recentWork = this.#recentWork * fading + Math.max(0, done - this.#done)
    this.#recentMs = this.#recentMs * fading + passedMs
    this.#watchedMs += passedMs
    this.#done = Math.max(this.#done, done)
    if (this.#watchedMs < 3000 || this.#recentWork === 0) return undefined
    return Math.round((this.total - this.#done) * (this.#recentMs / this.#recentWork))
  }
}
