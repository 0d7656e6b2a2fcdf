import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { PageEnd } from './bridge'
import { hostScript, type ShellMessage } from './hostScript'
import { lastingPath } from './lentFiles'
import { appOrigin, reachName, sendName } from './names'
import type { PageSession } from './pageSession'
import type { Connection } from './protocol'
import type { Area, WindowState } from './types'

interface BrowserBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: WindowState
}

interface Context {
  id: number
  origin: string
  auxData?: { frameId?: string; isDefault?: boolean }
}

interface WindowListener {
  message(window: PageWindow, text: string): void
  closeRequested(window: PageWindow): void
}

/** Longest wait for a page that may hang. */
const answerLimitMs = 5000
/** What a page gets to bring its work to safety: on a busy computer a large project is long on its way. */
export const leaveLimitMs = 30_000
const settleMs = 150
/** A page that has not answered for so long hangs. */
const hangAfterMs = 6000

/** An application window over its page in the browser. */
export class PageWindow implements PageEnd {
  readonly key = randomUUID()
  closed = false
  /** The page's own frame, once it shows our page; null while it loads. */
  private context: number | null = null
  private script: Promise<string> = Promise.resolve('')
  private startValues: object = {}
  private lastSeen = ''
  /** Between a page's last word and the next page. */
  private isLoading = false
  /** What it was before it was minimised. */
  private before: WindowState = 'normal'
  private known: { bounds: Area; state: WindowState } | null = null

  constructor(
    readonly id: string,
    readonly session: PageSession,
    private readonly browser: Connection,
    private readonly listener: WindowListener,
    private readonly headless: boolean,
  ) {}

  /** Called while the page is paused. Everything is written before anything is awaited, or it would come too late. */
  async prepare(startValues: object): Promise<void> {
    const { session } = this
    this.followContexts()
    session.on<{ executionContextId: number; name: string; payload: string }>(
      'Runtime.bindingCalled',
      call => {
        // Frames inside the page have the binding as well.
        if (call.name === sendName && call.executionContextId === this.context) {
          this.listener.message(this, call.payload)
        }
      },
    )
    this.followLoading()
    session.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      const leaving = type === 'beforeunload'
      if (!leaving && !this.headless) return // the user answers it
      const closing = leaving && !this.isLoading
      const accept = leaving && !closing
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
      if (closing) this.listener.closeRequested(this)
    })
    // The browser asks a page before closing it only after the user has touched it.
    session.on('Page.domContentEventFired', () => {
      session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
    })
    this.script = this.addHostScript(startValues)
    await Promise.all([
      session.order('Runtime.enable'),
      session.order('Page.enable'),
      session.order('Runtime.addBinding', { name: sendName }),
      this.script,
    ])
  }

  /** The browser asks a page that is loaded anew in the same way as one that is closed. */
  private followLoading(): void {
    const { session } = this
    session.on<{ frameId: string }>('Page.frameStartedNavigating', ({ frameId }) => {
      if (frameId === this.id) this.isLoading = true
    })
    session.on<{ frame: { id: string } }>('Page.frameNavigated', ({ frame }) => {
      if (frame.id === this.id) this.isLoading = false
    })
    session.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.id) this.isLoading = false
    })
  }

  /** For pages that load from now on. */
  async setStartValues(startValues: object): Promise<void> {
    const before = this.script
    this.script = before.then(identifier => {
      this.session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(() => {})
      return this.addHostScript(startValues)
    })
    await this.script
  }

  private async addHostScript(startValues: object): Promise<string> {
    this.startValues = startValues
    const source = hostScript(this.key, appOrigin, startValues)
    const added = await this.session.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', {
      source,
    })
    return added.identifier
  }

  private followContexts(): void {
    const { session } = this
    session.on<{ context: Context }>('Runtime.executionContextCreated', ({ context }) => {
      const own = context.auxData?.isDefault && context.auxData.frameId === this.id
      if (own) this.context = context.origin === appOrigin ? context.id : null
    })
    session.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', gone => {
      if (gone.executionContextId === this.context) this.context = null
    })
    session.on('Runtime.executionContextsCleared', () => (this.context = null))
  }

  tell(message: ShellMessage): void {
    void this.deliver({ message, number: ++this.lastNumber })
  }

  private lastNumber = 0
  /** What the page may not have heard yet. */
  private readonly untold = new Set<{ message: ShellMessage; number: number }>()
  private async deliver(words: { message: ShellMessage; number: number }): Promise<void> {
    this.untold.add(words)
    const isHeard = await this.reach('receive', [words.message, words.number]).then(
      () => true,
      () => false,
    )
    // A page that is gone or loads anew needs it no more.
    if (isHeard || !this.isLetGo) this.untold.delete(words)
  }

  // While we listen to a page that hangs, the browser ignores the close button of its window. So such a page is
  // let go until it answers again; meanwhile the browser closes the window by itself.

  isLetGo = false
  private askedAtMs: number | null = null

  /** Asks for a sign of life. True when there has been none for long. */
  hangs(): boolean {
    if (this.isLeaving) return false // its last work may keep it busy, and `close` has a limit of its own
    if (this.askedAtMs !== null) return Date.now() - this.askedAtMs > hangAfterMs
    this.askedAtMs = Date.now()
    const isAlive = () => (this.askedAtMs = null)
    this.session.send('Runtime.evaluate', { expression: '0' }).then(isAlive, isAlive)
    return false
  }

  async letGo(): Promise<void> {
    this.isLetGo = true
    await this.browser.send('Target.detachFromTarget', { sessionId: this.session.id })
  }

  /** After the session was renewed: both sides hear what they missed. False when the page still hangs. */
  async resume(limitMs: number): Promise<boolean> {
    const expression = `typeof ${reachName}`
    const answer = await this.session
      .send<{ result: { value: unknown } }>('Runtime.evaluate', { expression }, limitMs)
      .catch(() => null)
    if (!answer) return false
    this.askedAtMs = null
    this.isLetGo = false
    this.script = this.addHostScript(this.startValues)
    await this.script
    if (answer.result.value === 'undefined') {
      this.untold.clear()
      await this.session.send('Page.reload') // it was loaded anew without its host script
    } else {
      await Promise.all([...this.untold].map(words => this.deliver(words)))
      await this.reach('repeat', []).catch(() => {})
    }
    return true
  }

  async pathsOf(key: string): Promise<string[]> {
    const { session } = this
    const objectGroup = randomUUID()
    try {
      const list = await this.reach('takeParked', [key], objectGroup)
      const found = await session.send<{ result: { name: string; value?: { objectId?: string } }[] }>(
        'Runtime.getProperties',
        { objectId: list.objectId, ownProperties: true },
      )
      const files = found.result.filter(({ name }) => /^\d+$/.test(name))
      return await Promise.all(
        files.map(async ({ value }) => {
          // A Blob made by the page is no file on disk.
          const info = session.send<{ path: string }>('DOM.getFileInfo', { objectId: value?.objectId })
          return lastingPath((await info.catch(() => ({ path: '' }))).path)
        }),
      )
    } finally {
      session.send('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {})
    }
  }

  /** Calls one of the page's ends of the bridge. The arguments stay data: no text of theirs is run. */
  private async reach(
    name: string,
    args: unknown[],
    objectGroup?: string,
    limitMs?: number,
  ): Promise<{ objectId?: string }> {
    if (this.context === null) throw new Error('The page is not there')
    const call = {
      executionContextId: this.context,
      functionDeclaration: `function (...args) { return ${reachName}.${name}(...args) }`,
      arguments: args.map(value => ({ value })),
      objectGroup,
      awaitPromise: true,
    }
    const { result } = await this.session.send<{ result: { objectId?: string } }>(
      'Runtime.callFunctionOn',
      call,
      limitMs,
    )
    return result
  }

  /** Reads where the window is. True when that has changed since the last time. */
  async look(): Promise<boolean> {
    const { left: x, top: y, width, height, windowState: state } = await this.atRest()
    const before = this.known
    // The browser tells only the present bounds; those of the normal state are remembered from then.
    this.known = { state, bounds: state === 'normal' || !before ? { x, y, width, height } : before.bounds }
    return before !== null && JSON.stringify(before) !== JSON.stringify(this.known)
  }

  /** Window managers animate: on its way into the dock a window passes through places it never stood at. */
  private async atRest(): Promise<BrowserBounds> {
    let { bounds } = await this.read()
    for (let tries = 0; tries < 10 && JSON.stringify(bounds) !== this.lastSeen; tries++) {
      this.lastSeen = JSON.stringify(bounds)
      await wait(settleMs)
      bounds = (await this.read()).bounds
    }
    return bounds
  }

  private read(): Promise<{ windowId: number; bounds: BrowserBounds }> {
    return this.browser.send('Browser.getWindowForTarget', { targetId: this.id })
  }

  private async write(bounds: Partial<BrowserBounds>): Promise<void> {
    const { windowId } = await this.read()
    await this.browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async normalBounds(): Promise<Area> {
    await this.look()
    return { ...(this.known?.bounds ?? { x: 0, y: 0, width: 0, height: 0 }) }
  }

  async setBounds({ x, y, width, height }: Area): Promise<void> {
    if ((await this.state()) !== 'normal') await this.setState('normal')
    await this.write({ left: x, top: y, width, height })
    // Window managers take their time; what was asked for counts until they are seen to differ.
    this.known = { state: 'normal', bounds: { x, y, width, height } }
  }

  async state(): Promise<WindowState> {
    return (await this.read()).bounds.windowState
  }

  async setState(state: WindowState): Promise<void> {
    const before = await this.state()
    if (before === state) return
    if (!this.known) await this.look()
    if (state === 'minimized') this.before = before
    // Out of these two the browser goes nowhere but to the normal state.
    if (state !== 'normal' && before !== 'maximized' && before !== 'normal') await this.setState('normal')
    await this.write({ windowState: state })
    for (let tries = 0; tries < 10 && (await this.state()) !== state; tries++) await wait(settleMs / 3)
  }

  async focus(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState(this.before)
    await this.session.send('Page.bringToFront', {}, answerLimitMs)
  }

  async capturePage({
    x,
    y,
    width,
    height,
  }: Area): Promise<{ png: Uint8Array; width: number; height: number } | null> {
    if ((await this.state()) === 'minimized') return null
    const clip = { x, y, width, height, scale: 1 }
    const { data } = await this.session.send<{ data: string }>(
      'Page.captureScreenshot',
      { format: 'png', clip },
      answerLimitMs,
    )
    const png = Buffer.from(data, 'base64')
    // The size stands at a fixed place of every PNG.
    return png.length < 24 ? null : { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
  }

  private isLeaving = false
  async close(): Promise<void> {
    if (this.closed) return
    this.isLeaving = true
    // A page that hangs has lost its turn.
    if (!this.isLetGo) await this.reach('leave', [], undefined, leaveLimitMs).catch(() => {})
    await this.browser.send('Target.closeTarget', { targetId: this.id }).catch(() => {})
    await this.gone
  }

  private markGone: () => void = () => {}
  private readonly gone = new Promise<void>(resolve => (this.markGone = resolve))
  /** The browser says that the page is no more. */
  end(): void {
    this.closed = true
    this.markGone()
  }
}
