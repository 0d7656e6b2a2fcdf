/*
 * Ties the page server, the bridge, the browser and its windows into one runtime. The server
 * starts first, because the browser is launched with its port and listener; windows and
 * permissions follow, and a failure on the way shuts down what was started. Events of the windows
 * pass through the bridge or on to the application. Every ending goes through `end` or the
 * browser's exit, which share `asked`, `ending` and `ended` to settle the reason.
 */
import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { leaveLimitMs, PageWindow } from './appWindow'
import { createBridge } from './bridge'
import { launch } from './browser'
import { listDisplays } from './displays'
import { appHost, appOrigin, foreignHost, mediaHost } from './names'
import { openExternal } from './openOutside'
import { startPageServer } from './pageServer'
import type { AppWindow, Display, Runtime, RuntimeEvents, RuntimeOptions } from './types'
import { Windows } from './windows'

/** The browser announces neither moved windows nor new displays. */
const lookEveryMs = 1000
/** Pages save while they close. A window that stays nevertheless must not keep the application from ending. */
const closeLimitMs = leaveLimitMs + 5000

/** Starts the browser. Its first window is there but loads no page until `openWindow` is called. */
export async function startRuntime(options: RuntimeOptions): Promise<Runtime> {
  const { profile, headless = false, debugPort, name } = options
  // `opened` is assigned further down. These callbacks may name it already because they run only
  // once requests arrive.
  const bridge = createBridge(key => opened.all.find(window => window.key === key))
  const server = await startPageServer({
    ...options,
    exchange: bridge.exchange,
    pageMayLoad: () => opened.pageMayLoad(),
  })
  const events = new EventEmitter<RuntimeEvents>()

  const flags = [`--app=${appOrigin}/`, ...(name ? [`--class=${name}`] : []), ...(options.flags ?? [])]
  const hosts = [appHost, mediaHost, foreignHost]
  const browser = (() => {
    try {
      const { port, listener } = server
      return launch({ profile, headless, debugPort, port, listener, hosts, flags })
    } catch (error) {
      // Otherwise the server would go on listening for a browser that never came, and keep the
      // process alive.
      server.close()
      throw error
    }
  })()
  const opened = new Windows(browser, { headless, openExternal })

  let ending: Promise<void> | undefined
  let asked = false
  let ended = false
  void browser.exited.then(cleanly => {
    ended = true
    // Settled before the windows are removed, because the 'closed' handler can set `ending` and a
    // crash would then pass for a closed window. After `quit()` it is 'quit'; a browser killed
    // with a window open exits uncleanly with nothing pending, which is 'died'.
    const reason = asked ? 'quit' : cleanly || ending ? 'lastWindowClosed' : 'died'
    server.close()
    // Goes through a copy, as removing changes the list.
    for (const window of [...opened.all]) opened.remove(window.id)
    events.emit('ended', reason)
  })

  // The address comes from a page and may be anything; `openExternal` ignores what isn't http or
  // https.
  bridge.handle('~openExternal', (_window: AppWindow, address: unknown) => openExternal(String(address)))
  opened.events
    .on('message', bridge.receive)
    .on('crashed', window => events.emit('crashed', window))
    .on('hangs', (window, over) => events.emit('hangs', window, over))
    .on('closeRequested', window => {
      // `emit` returns false when nobody listens. Then the window closes at once; otherwise the
      // listener decides.
      if (!events.emit('closeRequested', window)) void window.close()
    })
    .on('closed', window => {
      bridge.forget(window)
      events.emit('closed', window)
      if (opened.all.length === 0) void end() // without a screen the browser would stay
    })

  async function allowed(): Promise<void> {
    const set = (names: string[], setting: string) =>
      names.map(name =>
        browser.send('Browser.setPermission', { origin: appOrigin, permission: { name }, setting }),
      )
    await Promise.all([...set(granted, 'granted'), ...set(refused, 'denied')])
  }

  // Can be called repeatedly: the first call starts the closing and later ones get the same
  // promise. The browser is told to quit when all windows have closed or `closeLimitMs` has
  // passed, whichever comes first.
  function end(): Promise<void> {
    const closed = () => Promise.race([opened.closeAll(), wait(closeLimitMs, undefined, { ref: false })])
    ending ??= closed().then(() => browser.quit())
    return ending
  }

  try {
    // An early exit ends the wait, which the windows alone might never do. The race also handles
    // the rejection when the browser exits much later, so it doesn't surface as an unhandled one.
    await Promise.race([
      Promise.all([opened.start(), allowed()]),
      browser.exited.then(() => {
        throw new Error('The browser ended before it had a window')
      }),
    ])
  } catch (error) {
    await browser.quit()
    await browser.started // knows better why there is none
    throw error
  }

  // Displays are asked for through the first window's page, so this fails while no window is open.
  const displays = async (): Promise<Display[]> => {
    const page = opened.all[0]
    if (!page) throw new Error('No window is open')
    return listDisplays(page.session)
  }
  // Kept as text, so that lists can be compared by content.
  let known = JSON.stringify(await displays())
  const look = async () => {
    const now = await displays()
    if (JSON.stringify(now) !== known) events.emit('displaysChanged', now)
    known = JSON.stringify(now)
    await opened.keepClosable()
    for (const window of opened.all) if (await window.look()) events.emit('boundsChanged', window)
  }
  // The pause begins after a look has finished, so looks never overlap: one that takes 300 ms puts
  // the next 1300 ms after its start. The timer doesn't keep the process alive.
  const watch = async () => {
    while (!ended) {
      await look().catch(() => {}) // a window closed meanwhile
      await wait(lookEveryMs, undefined, { ref: false })
    }
  }
  void watch()

  // Callers hold the public type; the bridge and `pathsOf` need the class behind it.
  const own = (window: AppWindow): PageWindow => {
    if (window instanceof PageWindow) return window
    throw new TypeError('Not a window of this runtime')
  }
  return {
    port: server.port,
    windows: opened.all,
    // A getter, so that it tells the state at the time of reading.
    get isEnding() {
      return ended || ending !== undefined
    },
    async openWindow(options) {
      if (ending || ended) throw new Error('The browser is closing')
      return opened.open(options)
    },
    displays,
    handle: (method, answer) => bridge.handle(method, answer),
    handleStreamed: (method, answer) => bridge.handle(method, answer, true),
    push: (window, channel, value) => bridge.push(own(window), channel, value),
    setStartValue: (name, value) => opened.setStartValue(name, value),
    pathsOf: (window, key) => own(window).pathsOf(key),
    on(name, listen) {
      events.on(name, listen as never)
      // Calling the returned function removes the listener.
      return () => void events.off(name, listen as never)
    },
    quit() {
      // Set before the windows close, so that the last one closing on the way doesn't change the
      // reason.
      asked = true
      return end()
    },
  }
}

const granted = [
  'camera',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'display-capture',
  'persistent-storage',
  'window-management', // panels return to the monitor they were on
]
/**
 * Denied beforehand, so a page's request for one fails without a prompt.
 */
const refused = ['geolocation', 'notifications', 'midi']
