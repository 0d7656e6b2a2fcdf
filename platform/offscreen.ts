import { launch } from './browser'
import { answerWebRequest, closePeers, type PausedRequest, webRequests } from './foreignFrames'
import { foreignHost, mediaHost } from './names'
import type { Session } from './protocol'

export interface OffscreenOptions {
  profile: string
  /** Port of the runtime's server; pages here reach the media and the foreign host, not the application. */
  port: number
}

export interface OffscreenPageOptions {
  /** The page stays at this address, whatever it tries. */
  url: string
  width: number
  height: number
  /** Runs before the page's own scripts. */
  script?: string
  limitMs?: number
}

/** Its CSS and Web Animations stand still: whoever photographs a page moves them. */
export interface OffscreenPage {
  /** The value of an expression, after its promise; fails with what the page threw. */
  evaluate<Value>(expression: string, limitMs?: number): Promise<Value>
  /** A PNG of the page; what the page leaves free stays transparent. */
  capture(limitMs?: number): Promise<Buffer>
  close(): Promise<void>
}

export interface Offscreen {
  readonly ended: boolean
  /** Several pages may work side by side. */
  open(options: OffscreenPageOptions): Promise<OffscreenPage>
  quit(): Promise<void>
}

const flags = [
  // No frame has to wait for a screen that nobody sees.
  '--disable-gpu-vsync',
  '--disable-frame-rate-limit',
  '--disable-checker-imaging', // large pictures would come a frame late
  '--enable-unsafe-swiftshader', // pages may draw with WebGL where there is no graphics card
  '--autoplay-policy=no-user-gesture-required',
  '--js-flags=--max-old-space-size=1024', // a page that grows without end fails before the machine does
]

/** A browser without windows, for photographing pages that others wrote. */
export async function startOffscreen({ profile, port }: OffscreenOptions): Promise<Offscreen> {
  const browser = launch({
    profile,
    port,
    headless: true,
    hosts: [mediaHost, foreignHost],
    flags,
  })
  let ended = false
  void browser.exited.then(() => (ended = true))
  browser.on<{ sessionId: string }>('Target.detachedFromTarget', gone => browser.forget(gone.sessionId))
  await browser.started

  return {
    get ended() {
      return ended
    },
    async open({ url, width, height, script, limitMs = 45_000 }) {
      const { targetId } = await browser.send<{ targetId: string }>('Target.createTarget', {
        url: 'about:blank',
        newWindow: true, // pages in the background get no animation frames
      })
      const close = async () => {
        await browser.send('Target.closeTarget', { targetId }).catch(() => {})
      }
      try {
        const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
          targetId,
          flatten: true,
        })
        const page = browser.session(sessionId)
        page.on('Inspector.targetCrashed', () => browser.forget(sessionId))
        await Promise.all([
          page.send('Page.enable'),
          page.send('Runtime.enable'),
          page.send('Inspector.enable'),
          page.send('Animation.enable'),
          page.send('Animation.setPlaybackRate', { playbackRate: 0 }),
          page.send('Emulation.setDeviceMetricsOverride', {
            width,
            height,
            deviceScaleFactor: 1,
            mobile: false,
          }),
          page.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
          closePeers(page),
          script && page.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
        ])
        await load(page, targetId, url, limitMs)
        return { evaluate: evaluateIn(page), capture: limit => capture(page, limit), close }
      } catch (error) {
        await close()
        throw error
      }
    },
    quit: () => browser.quit(),
  }
}

/** From then on every navigation of the page itself is cancelled; the frames in it may load. */
async function load(page: Session, frame: string, url: string, limitMs: number): Promise<void> {
  const loaded = new Promise<void>(resolve => {
    page.on('Page.loadEventFired', () => resolve())
    page.on<PausedRequest & { resourceType: string }>('Fetch.requestPaused', paused => {
      const { requestId, frameId, request, resourceType } = paused
      const leaves = resourceType === 'Document' && frameId === frame && request.url !== url
      if (!leaves && request.url.startsWith('https:'))
        return void answerWebRequest(page, paused).catch(() => {}) // the page is gone
      const answer = leaves
        ? page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : page.send('Fetch.continueRequest', { requestId })
      // A page that tried to leave while it loaded gets no load event any more.
      answer.then(() => leaves && resolve()).catch(() => {})
    })
  })
  await page.send('Fetch.enable', {
    patterns: [{ urlPattern: '*', resourceType: 'Document' }, webRequests],
  })
  const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url }, limitMs)
  if (errorText) throw new Error(`${url} did not load: ${errorText}`)
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${url} took longer than ${limitMs} ms to load`)), limitMs)
  })
  await Promise.race([loaded, late]).finally(() => clearTimeout(timer))
}

interface Evaluation {
  result: { value: unknown }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

function evaluateIn(page: Session): OffscreenPage['evaluate'] {
  return async <Value>(expression: string, limitMs?: number) => {
    const asked = { expression, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await page.send<Evaluation>('Runtime.evaluate', asked, limitMs)
    if (!exceptionDetails) return result.value as Value
    throw new Error(exceptionDetails.exception?.description || exceptionDetails.text || 'page error')
  }
}

async function capture(page: Session, limitMs?: number): Promise<Buffer> {
  const asked = { format: 'png', optimizeForSpeed: true }
  return Buffer.from(
    (await page.send<{ data: string }>('Page.captureScreenshot', asked, limitMs)).data,
    'base64',
  )
}
