/*
 * Connects the render code to the rest of the shell by handing it a small set of functions and
 * folders. Calls from a page go through `runtime.handle`, which passes the window that asked; the
 * handler gets that window wrapped, able to do no more than receive pushes.
 */
import { join } from 'node:path'
import type { LocalRenderCalls } from '../bridge/localRender'
import type { AppWindow, Runtime } from '../platform/types'
import { keepAwake } from './keepAwake'
import type { LocalMedia } from './localMedia'
import type { AskingWindow, RenderDeps } from './render/deps'
import type { Settings } from './settings'

/** What the render room is handed to register its answers. */
export function depsForRender(
  runtime: Runtime,
  media: LocalMedia,
  settings: Settings,
  appDir: string,
): RenderDeps {
  return {
    rendersDir: media.rendersDir,
    toolsDir: join(settings.dataDir, 'tools'),
    resourcesDir: appDir,
    // A function, so the setting is read at each call; null becomes undefined.
    ffmpegSetting: () => settings.ffmpeg ?? undefined,
    person: () => media.person,
    pathForGrant: id => media.pathForGrant(id),
    grantShellFile: path => media.grantShellFile(path),
    keepAwake,
    handle: (method, handler) =>
      runtime.handle(method, (window, ...args) =>
        handler(askingWindow(runtime, window), ...(args as Parameters<LocalRenderCalls[typeof method]>)),
      ),
  }
}

const askingWindow = (runtime: Runtime, window: AppWindow): AskingWindow => ({
  // Throws for a closed window, so the sender learns that nobody is listening.
  push(channel, payload) {
    if (window.closed) throw new Error('The window is gone')
    runtime.push(window, channel, payload)
  },
})
