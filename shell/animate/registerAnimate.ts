/*
 * Sets up what draws animations and ties each call from a window to it. Rendering, single frames,
 * cancelling and relinking go to one engine, which shares one browser, and lent media are kept
 * apart from both. Progress is pushed only to the window that asked for the render.
 */
import { join } from 'node:path'
import type { AnimateCalls } from '../../bridge/animate'
import type { Runtime } from '../../platform/types'
import type { ChannelCalls } from '../agent/registerAgent'
import type { Answers, Push } from '../calls'
import type { LocalMedia } from '../localMedia'
import type { FfmpegFinder } from '../render/ffmpegFinder'
import { AnimationBrowser } from './animationBrowser'
import { AnimationEngine } from './animationEngine'
import type { AnimationPages } from './animationPages'
import { LentMedia } from './lentMedia'

interface AnimateRoom {
  answers: Answers<Omit<AnimateCalls, keyof ChannelCalls>>
  /** Nothing of a render stays behind when the application quits. */
  quit(): Promise<void>
}

export function registerAnimate(
  runtime: Pick<Runtime, 'port'>,
  dataDir: string,
  deps: { pages: AnimationPages; finder: FfmpegFinder; media: LocalMedia; push: Push },
): AnimateRoom {
  const { push } = deps
  const browser = new AnimationBrowser({ profile: join(dataDir, 'animation-browser'), port: runtime.port })
  const engine = new AnimationEngine({ ...deps, browser })
  const lent = new LentMedia(deps.media)
  // Not waited for, so that registering stays synchronous; clear swallows its own failures, so no
  // rejection is left unhandled.
  void lent.clear()
  return {
    answers: {
      'tovu:animate-render': (from, request) =>
        engine.render(request, progress => push(from, 'tovu:animate-progress', progress)),
      'tovu:animate-frame': (_from, request) => engine.frame(request),
      'tovu:animate-cancel': () => engine.cancel(),
      'tovu:animate-lend': (_from, media) => lent.lend(media),
      'tovu:animate-relink': (_from, clipId) => engine.find(clipId),
    },
    async quit() {
      // Work is told to stop before its browser goes away; only the browser's end is waited for.
      engine.cancel()
      await browser.quit()
    },
  }
}
