/*
 * Mounts one panel in an app of its own for a browser test, inside a themed box of fixed size, and
 * waits for the first render. The panel and the test share the store and the clock, so a change on
 * either side reaches the other. The caller has to call `close`, or the app, the clock's effects
 * and the box outlive the test.
 */
import { createApp, effectScope, h, nextTick, toRef, type Component } from 'vue'
import { page } from 'vitest/browser'
import { createPlaybackClock, type PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import '@mdi/font/css/materialdesignicons.css'
import '../../../page/styles/tokens.css'
import '../../../page/styles/vuetify.css'
import '../../../page/styles/window.css'

export interface TestPanel {
  comp: CompositionStore
  playback: PlaybackClock
  root: HTMLElement
  /** The element with that test id. */
  find(testid: string): HTMLElement
  close(): void
}

interface Options {
  width?: number
  height?: number
  theme?: 'dark' | 'light'
  props?: Record<string, unknown>
}

/** Shows a panel as the editor does, with a clock of its own. */
export async function openPanel(
  panel: Component,
  comp: CompositionStore,
  { width = 300, height = 700, theme = 'dark', props = {} }: Options = {},
): Promise<TestPanel> {
  await page.viewport(Math.max(width, 400), height)
  // The clock is made outside any component, so this scope collects its effects for `close` to
  // stop.
  const scope = effectScope()
  const playback = scope.run(() => createPlaybackClock(toRef(() => comp.durationMs)))
  if (!playback) throw new Error('no clock')
  const root = document.createElement('div')
  root.className = `v-theme--${theme}`
  root.style.cssText = `width:${width}px;height:${height}px;background:var(--tv-panel);color:var(--tv-text)`
  document.body.append(root)
  const app = createApp({ render: () => h(panel, { comp, playback, ...props }) })
  app.mount(root)
  await nextTick()
  return {
    comp,
    playback,
    root,
    find(testid) {
      // Searches the whole document, so elements attached outside `root` are found too; with two
      // panels open the first match wins.
      const element = document.querySelector<HTMLElement>(`[data-testid="${testid}"]`)
      if (!element) throw new Error(`no ${testid}`)
      return element
    },
    close() {
      app.unmount()
      scope.stop()
      root.remove()
    },
  }
}
