import { join } from 'node:path'
import type { AgentCalls } from '../bridge/agent'
import type { AnimateCalls } from '../bridge/animate'
import type { LocalRenderCalls } from '../bridge/localRender'
import type { AppWindow, Runtime } from '../platform/types'
import type { Answers } from './calls'
import { keepAwake } from './keepAwake'
import type { LocalMedia } from './localMedia'
import type { AskingWindow, RenderDeps } from './render/deps'
import type { Settings } from './settings'

const refused = { ok: false as const, error: 'This part of Tovu-Mallo is not available.' }

/** For the families of calls whose rooms are not plugged in. */
export const unavailable: Answers<AnimateCalls & AgentCalls> = {
  'tovu:animate-render': () => refused,
  'tovu:animate-frame': () => refused,
  'tovu:animate-cancel': () => {},
  'tovu:animate-relink': () => null,
  'tovu:animate-channel-push': () => ({ listeners: 0 }),
  'tovu:animate-channel-listeners': () => 0,
  'tovu:agent-ready': () => ({ ok: true }),
  'tovu:agent-result': () => {},
  'tovu:agent-save-output': () => refused,
  'tovu:agent-endpoint': () => ({ configPath: '', bridgePath: '', bridgeExists: false, ready: false }),
  'tovu:agent-clients': () => ({ ok: true, clients: [], lastSeen: null }),
  'tovu:agent-connect': () => ({ ...refused, needsRestart: false }),
  'tovu:agent-disconnect': () => ({ ...refused, needsRestart: false }),
}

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
    ffmpegSetting: () => settings.ffmpeg ?? undefined,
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
  push(channel, payload) {
    if (window.closed) throw new Error('The window is gone')
    runtime.push(window, channel, payload)
  },
})
