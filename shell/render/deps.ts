import type { LocalMediaFile } from '../../bridge/localMedia'
import type { LocalRenderCalls, LocalRenderPushes } from '../../bridge/localRender'

/** What the renderer needs of the rest of the shell. */
export interface RenderDeps {
  /** Job folders live here, one per render. */
  rendersDir: string
  /** Where a downloaded FFmpeg is kept. */
  toolsDir: string
  /** The application's packaged files, where an FFmpeg may lie. */
  resourcesDir: string
  /** The executable that the user's settings name, if any; asked anew for every render. */
  ffmpegSetting(): string | undefined
  /** A mark of who is signed in; empty for nobody. */
  person(): string
  pathForGrant(id: string): string | null | undefined
  /** Null for a file that may not be granted, or is gone. */
  grantShellFile(path: string): LocalMediaFile | null | Promise<LocalMediaFile | null>
  /** Keeps the machine awake until the answered function is called. */
  keepAwake(): () => void
  handle: HandleRenderCall
}

type HandleRenderCall = <Channel extends keyof LocalRenderCalls>(
  channel: Channel,
  handler: (asking: AskingWindow, ...args: Parameters<LocalRenderCalls[Channel]>) => Answer<Channel>,
) => void

type Answer<Channel extends keyof LocalRenderCalls> =
  ReturnType<LocalRenderCalls[Channel]> | Promise<ReturnType<LocalRenderCalls[Channel]>>

/** The window that made a call. */
export interface AskingWindow {
  /** Throws once the window is gone. */
  push<Channel extends keyof LocalRenderPushes>(channel: Channel, payload: LocalRenderPushes[Channel]): void
}
