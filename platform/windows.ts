import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { PageWindow } from './appWindow'
import type { Browser } from './browser'
import { deferred, type Deferred } from './deferred'
import { shutIn } from './foreignFrames'
import { appOrigin } from './names'
import { PageSession } from './pageSession'
import type { Area, WindowOptions } from './types'

interface WindowEvents {
  message: [window: PageWindow, text: string]
  closeRequested: [window: PageWindow]
  crashed: [window: PageWindow]
  hangs: [window: PageWindow, over: AbortSignal]
  closed: [window: PageWindow]
}

interface TargetInfo {
  targetId: string
  openerId?: string
  openerFrameId?: string
}

interface StartedTarget {
  sessionId: string
  targetInfo: { type: string }
}

interface Setting {
  headless: boolean
  openExternal(url: string): void
}

const openLimitMs = 2000
/** How often a page that hangs is asked, and how long it may take: its window can't be closed meanwhile. */
const returnEveryMs = 3000
const firstAnswerMs = 300
const longestAnswerMs = 3000
const arrivalLimitMs = 30_000
/** A busy computer may need minutes to start a browser; one that dies instead is noticed at once. */
const firstArrivalLimitMs = 10 * 60_000
/** A page that crashes again so soon after being loaded anew is given up. */
const crashPauseMs = 10_000

/**
 * The windows of a browser. Three kinds of page may appear: application windows, which we open; empty
 * popups, into which a page moves a panel of its own; anything else goes to the user's own browser.
 */
export class Windows {
  readonly all: PageWindow[] = []
  readonly events = new EventEmitter<WindowEvents>()
  private startValues: Record<string, unknown> = {}
  private readonly panels = new Map<string, string | undefined>()
  /** What pages asked to open, by page, until the new page appears. */
  private readonly asked = new Map<string, string[]>()
  private expected: (Deferred<PageWindow> & { url: string }) | null = null
  /** The window that the browser started with; its page waits for the first `open`. */
  private first: Deferred<void> | null = deferred()
  private preparing: Promise<unknown> = Promise.resolve()
  private spawned: Promise<void> = Promise.resolve()
  private opening: Promise<unknown> = Promise.resolve()
  private readonly sessions = new Map<string, string>()

  constructor(
    private readonly browser: Browser,
    private readonly setting: Setting,
  ) {}

  /** Settles when the first window is there. */
  async start(): Promise<void> {
    const { browser } = this
    browser.on<{ sessionId: string; targetInfo: TargetInfo }>(
      'Target.attachedToTarget',
      ({ sessionId, targetInfo }) => {
        this.sessions.set(sessionId, targetInfo.targetId)
        const known = this.all.find(({ id }) => id === targetInfo.targetId)
        if (known) known.session.renew(browser.session(sessionId), sessionId)
        else this.admit(new PageSession(browser.session(sessionId), sessionId), targetInfo)
      },
    )
    browser.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
      browser.forget(sessionId)
      const targetId = this.sessions.get(sessionId) ?? ''
      this.sessions.delete(sessionId)
      if (!this.all.find(({ id }) => id === targetId)?.isLetGo) this.remove(targetId)
    })
    browser.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => this.remove(targetId))
    browser.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => this.revive(targetId))
    const arrival = this.expect(`${appOrigin}/`, firstArrivalLimitMs)
    await Promise.all([
      browser.send('Target.setDiscoverTargets', { discover: true, filter: pagesOnly }),
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: pagesOnly,
      }),
    ])
    await arrival
  }

  private expect(url: string, limitMs = arrivalLimitMs): Promise<PageWindow> {
    const arrival = { ...deferred<PageWindow>(), url }
    this.expected = arrival
    const timer = setTimeout(() => {
      if (this.expected === arrival) this.expected = null
      arrival.reject(new Error('The browser opened no window'))
    }, limitMs)
    arrival.promise.catch(() => {}).finally(() => clearTimeout(timer)) // its asker may have given up before
    return arrival.promise
  }

  /** A page loads only after its window has been prepared. */
  async pageMayLoad(): Promise<void> {
    await this.first?.promise
    await this.spawned
    await this.preparing
  }

  private admit(session: PageSession, { targetId, openerId, openerFrameId }: TargetInfo): void {
    const url = this.asked.get(openerId ?? '')?.shift()
    const { expected } = this
    // Those that stay on top of others are not announced; only a page's own frame can open one.
    const isSmallWindow = openerId !== undefined && openerFrameId === openerId
    if (expected && (openerId === undefined || url === expected.url)) {
      this.expected = null
      const window = new PageWindow(targetId, session, this.browser, this.listener, this.setting.headless)
      this.all.push(window)
      const prepared = Promise.all([window.prepare(this.startValues), this.guard(session, targetId)])
      // A page opened by another one runs its host script anyhow, and answers only once it has loaded.
      if (openerId === undefined) this.preparing = prepared
      prepared.then(() => expected.resolve(window), expected.reject)
    } else if (url === '' || url === 'about:blank' || (isSmallWindow && url === undefined)) {
      this.panels.set(targetId, openerId)
      void this.guard(session, targetId).catch(() => {})
    } else {
      void this.turnAway(session, targetId, url)
    }
  }

  private readonly listener = {
    message: (window: PageWindow, text: string) => this.events.emit('message', window, text),
    closeRequested: (window: PageWindow) => this.events.emit('closeRequested', window),
  }

  /** Keeps a page where it is and notes what it opens. Lets it run: call it last on a paused page. */
  private async guard(session: PageSession, targetId: string): Promise<void> {
    session.on<{ url: string }>('Page.windowOpen', ({ url }) => {
      this.asked.set(targetId, [...(this.asked.get(targetId) ?? []), url])
    })
    session.on<{ requestId: string; frameId: string; request: { url: string } }>(
      'Fetch.requestPaused',
      ({ requestId, frameId, request: { url } }) => {
        const leaves = frameId === targetId && !url.startsWith(`${appOrigin}/`)
        if (leaves) this.setting.openExternal(url)
        const answer = leaves
          ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          : session.send('Fetch.continueRequest', { requestId })
        answer.catch(() => {})
      },
    )
    // The browser holds back workers too, also those that nobody is told of. Frames of others are prepared first.
    session.on<StartedTarget>('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const started = this.browser.session(sessionId)
      const running =
        targetInfo.type === 'worker' ? started.send('Runtime.runIfWaitingForDebugger') : shutIn(started)
      running.catch(() => {}) // it is gone
    })
    session.on<{ sessionId: string }>('Target.detachedFromTarget', gone =>
      this.browser.forget(gone.sessionId),
    )
    await Promise.all([
      session.order('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: framesAndWorkers,
      }),
      session.order('Page.enable'),
      session.order('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
  }

  /** Closing a page that is still paused would freeze the one that opened it, so it runs first, offline. */
  private async turnAway(session: PageSession, targetId: string, url: string | undefined): Promise<void> {
    if (url && !url.startsWith(appOrigin)) this.setting.openExternal(url)
    await Promise.all([
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]).catch(() => {})
    await this.browser.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  remove(targetId: string): void {
    this.asked.delete(targetId)
    this.panels.delete(targetId)
    for (const [panel, opener] of this.panels) {
      // Its code lived in the page that is gone.
      if (opener === targetId) this.browser.send('Target.closeTarget', { targetId: panel }).catch(() => {})
    }
    const window = this.all.find(({ id }) => id === targetId)
    if (!window) return
    this.all.splice(this.all.indexOf(window), 1)
    window.end()
    this.events.emit('closed', window)
  }

  private readonly revivedAt = new WeakMap<PageWindow, number>()
  private revive(targetId: string): void {
    const window = this.all.find(({ id }) => id === targetId)
    if (!window) return
    const again = Date.now() - (this.revivedAt.get(window) ?? -Infinity) < crashPauseMs
    this.revivedAt.set(window, Date.now())
    if (again || window.isLetGo)
      void window.close() // of one that hangs, the user has just had enough
    else window.session.send('Page.reload').catch(() => {})
    this.events.emit('crashed', window)
  }

  setStartValue(name: string, value: unknown): void {
    this.startValues = { ...this.startValues, [name]: value }
    for (const window of this.all) window.setStartValues(this.startValues).catch(() => {})
  }

  /** One at a time: a new page does not tell which request it belongs to. */
  open(options: WindowOptions = {}): Promise<PageWindow> {
    const opened = this.opening.then(() => this.openNow(options))
    this.opening = opened.catch(() => {})
    return opened
  }

  private async openNow({ path = '', bounds, state = 'normal' }: WindowOptions): Promise<PageWindow> {
    const url = `${appOrigin}/${path}`
    let window: PageWindow | undefined
    if (this.first) {
      window = this.all[0]
      if (!window) throw new Error('The browser has no window')
      if (bounds) await window.setBounds(bounds)
      if (state !== 'normal') await window.setState(state)
      this.first.resolve()
      this.first = null
      if (path) await window.session.send('Page.navigate', { url })
      return window
    }
    window = await this.openAnother(url, bounds)
    if (bounds) await window.setBounds(bounds)
    if (state !== 'normal') await window.setState(state)
    return window
  }

  private async openAnother(url: string, bounds?: Area): Promise<PageWindow> {
    const arrival = this.expect(url)
    const place = bounds && `,left=${bounds.x},top=${bounds.y},width=${bounds.width},height=${bounds.height}`
    const expression = `void window.open(${JSON.stringify(url)}, '_blank', 'noopener,popup${place ?? ''}')`
    for (const { session } of this.all) {
      try {
        await session.send('Runtime.evaluate', { expression }, openLimitMs)
        return await arrival
      } catch {
        // That page hangs; another one may do it.
      }
    }
    this.browser.spawnWindow(url)
    this.spawned = arrival.then(
      () => {},
      () => {},
    )
    return arrival
  }

  /** Lets go of pages that hang, so that the user can close them, and returns to those that answer again. */
  async keepClosable(): Promise<void> {
    for (const window of this.all) {
      if (!window.isLetGo && window.hangs()) {
        await window.letGo()
        void this.returnTo(window).catch(() => {}) // it was closed
      }
    }
  }

  private async returnTo(window: PageWindow): Promise<void> {
    const over = new AbortController()
    try {
      for (let limitMs = firstAnswerMs; ; limitMs = Math.min(2 * limitMs, longestAnswerMs)) {
        await wait(returnEveryMs)
        if (window.closed) return
        await this.browser.send('Target.attachToTarget', { targetId: window.id, flatten: true })
        if (await window.resume(limitMs)) return
        await window.letGo()
        if (limitMs === firstAnswerMs) this.events.emit('hangs', window, over.signal)
      }
    } finally {
      over.abort()
    }
  }

  closeAll(): Promise<unknown> {
    return Promise.all(this.all.map(window => window.close()))
  }
}

const pagesOnly = [{ type: 'page', exclude: false }, { exclude: true }]
const framesAndWorkers = [
  { type: 'iframe', exclude: false },
  { type: 'worker', exclude: false },
  { exclude: true },
]
