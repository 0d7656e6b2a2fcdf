import { startOffscreen, type Offscreen } from '../../platform/offscreen'

/** A render often follows soon after a look at single frames. */
const IDLE_MS = 60_000

/** The browser that draws animations: there while somebody needs it and for a while after. */
export class AnimationBrowser {
  readonly #options: Parameters<typeof startOffscreen>[0]
  #running: Promise<Offscreen | null> = Promise.resolve(null)
  #users = 0
  #idle: NodeJS.Timeout | undefined

  constructor(options: Parameters<typeof startOffscreen>[0]) {
    this.#options = options
  }

  async use<Answer>(work: (browser: Offscreen) => Promise<Answer>): Promise<Answer> {
    clearTimeout(this.#idle)
    this.#users++
    try {
      return await work(await this.#started())
    } finally {
      this.#users--
      if (this.#users === 0) this.#idle = setTimeout(() => void this.quit(), IDLE_MS).unref()
    }
  }

  /** The next user gets a new one, once this one has left the profile that both use. */
  async quit(): Promise<void> {
    clearTimeout(this.#idle)
    const quitting = this.#running.then(async browser => {
      await browser?.quit()
      return null
    })
    this.#running = quitting.catch(() => null)
    await this.#running
  }

  async #started(): Promise<Offscreen> {
    const known = this.#running
    const browser = await known.catch(() => null)
    if (browser && !browser.ended) return browser
    if (this.#running !== known) return this.#started()
    const started = startOffscreen(this.#options)
    this.#running = started
    return started
  }
}
