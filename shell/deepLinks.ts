/*
 * Picks the application's links out of command lines and pushes them to a page that has said it
 * listens. Links queue until such a page exists, so both a new link and a newly ready page set off
 * a delivery.
 */
import type { WindowCalls } from '../bridge/windows'
import type { AppWindow } from '../platform/types'
import type { Answers } from './calls'
import { lastUsedOf, type OpenWindows } from './projectOpens'

const scheme = 'tovumallo://'

/** Links that the system hands to the application. What they mean is the page's affair. */
export class DeepLinks {
  readonly #windows: OpenWindows
  #pending: string[] = []
  readonly #listening = new Set<AppWindow>()
  /** False until the first window exists. */
  started = false

  constructor(windows: OpenWindows) {
    this.#windows = windows
  }

  async openFrom(argv: readonly string[]): Promise<void> {
    // The first argument is the program itself.
    const links = argv.slice(1).filter(argument => argument.startsWith(scheme))
    if (links.length === 0) return
    this.#pending.push(...links)
    await this.#deliver()
  }

  forget(window: AppWindow): void {
    this.#listening.delete(window)
  }

  readonly answers: Answers<Pick<WindowCalls, 'tovu:deep-link-ready'>> = {
    'tovu:deep-link-ready': async from => {
      if (from.closed) return
      this.#listening.add(from)
      await this.#deliver()
    },
  }

  async #deliver(): Promise<void> {
    if (this.#pending.length === 0) return
    const target = lastUsedOf(this.#listening, this.#windows.lastUsed)
    if (!target) {
      // The links stay queued here; the new window's page fetches them by reporting ready. If a
      // window is open or opening, its page is waited for instead.
      if (this.started && this.#windows.none) await this.#windows.create()
      return
    }
    const links = this.#pending
    // Emptied before the pushes and the await, so a delivery that starts meanwhile can't send the
    // same links twice.
    this.#pending = []
    for (const link of links) this.#windows.push(target, 'tovu:deep-link', link)
    await this.#windows.bringForward(target)
  }
}
