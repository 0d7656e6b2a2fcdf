/*
 * Opens the editor's windows, keeps them in order of use and closes them once their page agrees or
 * stays silent. The runtime's events drive it: moved bounds are written to the store, from which
 * the next window takes its place, and a closed window is dropped from all records. Pages speak
 * through `answers` and are spoken to through the push methods. A window counts as opening until
 * it has joined the order of use, which lets `none` and `opened` tell about windows that nobody
 * holds yet.
 */
import type { ShellPushes } from '../bridge/shellCalls'
import type { AppWindow, Display, Runtime } from '../platform/types'
import type { Answers, Push, PushPayload } from './calls'
import type { WindowCalls } from '../bridge/windows'
import { displayOf } from './displays'
import type { KeyValueStore } from './keyValueStore'
import {
  atLeastSmallest,
  besideOthers,
  firstBounds,
  parseRememberedBounds,
  pickStartupBounds,
  rememberBounds,
} from './windowBounds'

export const boundsKey = 'tovu-mallo-window-bounds'
const closeAnswerMs = 15_000

/** The editor's windows: where they open, which was used last, and how they close. */
export class EditorWindows {
  readonly #runtime: Runtime
  readonly #store: KeyValueStore
  readonly #whenCreated: () => void
  /**
   * Holds promises, since the window itself isn't known while it opens.
   */
  readonly #opening = new Set<Promise<AppWindow>>()
  /** Windows whose page has been asked whether they may close. */
  readonly #closing = new Map<AppWindow, NodeJS.Timeout>()
  /** Least recently used first. */
  #byUse: AppWindow[] = []

  constructor(runtime: Runtime, store: KeyValueStore, whenCreated = () => {}) {
    this.#runtime = runtime
    this.#store = store
    this.#whenCreated = whenCreated
    runtime.on('closeRequested', window => this.#askToClose(window))
    // Bounds are a convenience: a window that vanishes during the awaits must not cause an
    // unhandled rejection.
    runtime.on('boundsChanged', window => void this.#onBoundsChanged(window).catch(() => {}))
    runtime.on('closed', window => this.#forget(window))
  }

  /** None is open, and none is on its way. */
  get none(): boolean {
    return this.#byUse.length === 0 && this.#opening.size === 0
  }

  get lastUsed(): AppWindow | undefined {
    return this.#byUse.at(-1)
  }

  /** What `introduce` notes about the window is in place before anyone who waited for `opened` goes on. */
  async create(introduce: (window: AppWindow) => void = () => {}): Promise<AppWindow> {
    // `introduce` is part of the promise in `#opening`, so waiting for that promise waits for the
    // note as well.
    const opening = this.#open().then(window => {
      introduce(window)
      return window
    })
    // Reached without an await after the call, so `none` is false from the moment `create` is
    // called.
    this.#opening.add(opening)
    try {
      const window = await opening
      // Comes before the removal in `finally`; the other way round, `none` could be true for a
      // moment with a window open.
      this.#use(window)
      this.#whenCreated()
      return window
    } finally {
      this.#opening.delete(opening)
    }
  }

  /** Settles when no window is on its way: a new page may speak before its window's creator has it in hand. */
  async opened(): Promise<void> {
    // A window that fails to open is its creator's concern; whoever waits here goes on regardless.
    await Promise.allSettled(this.#opening)
  }

  /**
   * An arrow function, so it keeps its `this` when handed on by itself.
   */
  push: Push = (window, channel, ...payload) => {
    if (!window.closed) this.#runtime.push(window, channel, ...payload)
  }

  pushToAll<Channel extends keyof ShellPushes>(channel: Channel, ...payload: PushPayload<Channel>): void {
    for (const window of this.#runtime.windows) this.push(window, channel, ...payload)
  }

  pushToOthers<Channel extends keyof ShellPushes>(
    from: AppWindow,
    channel: Channel,
    ...payload: PushPayload<Channel>
  ): void {
    for (const window of this.#runtime.windows) {
      if (window !== from) this.push(window, channel, ...payload)
    }
  }

  async bringForward(window: AppWindow): Promise<void> {
    // Noted at once, without waiting for the page to report its focus.
    this.#use(window)
    await window.focus()
  }

  /** For a project that is already open there. */
  async drawAttentionTo(window: AppWindow): Promise<void> {
    this.push(window, 'tovu:project-already-open')
    await this.bringForward(window)
  }

  readonly answers: Answers<
    Pick<
      WindowCalls,
      | 'tovu:new-window'
      | 'tovu:quit'
      | 'tovu:window-focused'
      | 'tovu:minimize-window'
      | 'tovu:titlebar-theme'
      | 'tovu:close-now'
      | 'tovu:capture-page'
    >
  > = {
    'tovu:new-window': async () => void (await this.create()),
    'tovu:quit': () => void this.#runtime.quit(),
    'tovu:window-focused': from => this.#use(from),
    'tovu:minimize-window': from => from.setState('minimized'),
    'tovu:titlebar-theme': () => {}, // the title bar is the system's own
    'tovu:close-now': async from => {
      // Heeded only after a close request, so a page can't close its window with this call alone.
      if (this.#closing.has(from)) await this.#close(from)
    },
    'tovu:capture-page': async (from, rect) => {
      const picture = await from.capturePage(wholeArea(rect))
      if (!picture) return null
      const { png, width, height } = picture
      return { dataUrl: `data:image/png;base64,${Buffer.from(png).toString('base64')}`, width, height }
    },
  }

  async #open(): Promise<AppWindow> {
    const displays = await this.#runtime.displays()
    const current = await this.#currentDisplay(displays)
    const record = pickStartupBounds(parseRememberedBounds(this.#store.get(boundsKey)), displays, current)
    // With no display known either, `bounds` is undefined and the choice is left to the runtime.
    if (!record) return this.#runtime.openWindow({ bounds: current && firstBounds(current) })
    // `savedAt` is taken out because the rest is passed on as bare bounds.
    const { maximized, savedAt: _, ...bounds } = record
    if (maximized) return this.#runtime.openWindow({ bounds, state: 'maximized' })
    // A window that can't tell its bounds counts as standing at the remembered ones, so the new
    // window still makes way.
    const others = await Promise.all(this.#byUse.map(window => window.normalBounds().catch(() => bounds)))
    return this.#runtime.openWindow({ bounds: besideOthers(bounds, others, displays), state: 'normal' })
  }

  async #currentDisplay(displays: readonly Display[]): Promise<Display | undefined> {
    // The display of the window used last comes first, so a new one opens where the person is
    // working. Without a window, or when it can't answer, it is the primary display, else the
    // first.
    const bounds = await this.lastUsed?.normalBounds().catch(() => undefined)
    return bounds ? displayOf(bounds, displays) : (displays.find(display => display.primary) ?? displays[0])
  }

  #use(window: AppWindow) {
    // A window may close while `create` or a page's call is under way; adding it then would bring
    // it back after `#forget`.
    if (window.closed) return
    this.#byUse = [...this.#byUse.filter(other => other !== window), window]
  }

  #forget(window: AppWindow) {
    this.#byUse = this.#byUse.filter(other => other !== window)
    // Otherwise the timer would later try to close a window that is gone.
    clearTimeout(this.#closing.get(window))
    this.#closing.delete(window)
  }

  async #onBoundsChanged(window: AppWindow) {
    const state = await window.state()
    // Being minimized changes nothing about where the window should open next time.
    if (state === 'minimized') return
    const displays = await this.#runtime.displays()
    let bounds = await window.normalBounds()
    // Only a window in its normal state is made larger; a maximized one keeps the normal bounds it
    // has.
    const roomy = state === 'normal' ? atLeastSmallest(bounds, displays) : bounds
    // Compared by identity: a new object counts as a change even if its numbers are equal.
    if (roomy !== bounds) {
      await window.setBounds(roomy)
      bounds = roomy
    }
    // Read only after the awaits. From here to `set` nothing can come between, so two windows that
    // move together don't undo each other's record.
    const remembered = parseRememberedBounds(this.#store.get(boundsKey))
    const record = { ...bounds, maximized: state === 'maximized', savedAt: Date.now() }
    this.#store.set(boundsKey, JSON.stringify(rememberBounds(remembered, record, displays)))
  }

  /** The page may still have work to save. A second request, or 15 seconds of silence, closes the window. */
  #askToClose(window: AppWindow) {
    // The entry stays until the window has closed, so each further request tries to close it
    // again.
    if (this.#closing.has(window)) return void this.#close(window)
    // The timer is in place before the page is told, since `close-now` is ignored without it.
    this.#closing.set(
      window,
      setTimeout(() => void this.#close(window), closeAnswerMs),
    )
    this.push(window, 'tovu:close-requested')
  }

  async #close(window: AppWindow) {
    clearTimeout(this.#closing.get(window))
    await window.close()
  }
}

/** Whole page pixels; at least one of them. */
function wholeArea(rect: unknown) {
  // The page may send anything. What isn't a number becomes 0 and is then raised to the least
  // allowed: `{ x: -3.2, width: 0.4 }` gives x 0, y 0, width 1 and height 1.
  const { x, y, width, height } = (rect ?? {}) as Record<string, unknown>
  const whole = (value: unknown, least: number) => Math.max(least, Math.round(Number(value) || 0))
  return { x: whole(x, 0), y: whole(y, 0), width: whole(width, 1), height: whole(height, 1) }
}
