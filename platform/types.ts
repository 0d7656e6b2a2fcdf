import type { Readable } from 'node:stream'

/** In device-independent pixels. */
export interface Area {
  x: number
  y: number
  width: number
  height: number
}

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

export interface Display {
  id: string
  label: string
  bounds: Area
  /** The part that bars and docks leave free. */
  workArea: Area
  scaleFactor: number
  primary: boolean
}

export interface RuntimeOptions {
  /** Folder of the browser's own data; made when missing. One running browser each. */
  profile: string
  headless?: boolean
  /** Also opens the debugging port for tests; its number is in `DevToolsActivePort` in the profile. */
  debugPort?: boolean
  /** Class of the windows, for docks and window managers. */
  name?: string
  /** The built page: `index.html` and what it loads. */
  pageFolder: string
  /** Content policy of the pages in `pageFolder`, asked when one loads. */
  pagePolicy?: () => string
  /** More browser switches, for tests. */
  flags?: readonly string[]
  /** Finds the file behind `http://media.localhost/<id>`. */
  media?: (id: string) => Promise<MediaAnswer> | MediaAnswer
  /** Answers `http://animate.localhost/<path>`: pages written by others, which never reach the bridge. */
  foreign?: (path: string) => Promise<ForeignAnswer> | ForeignAnswer
}

/** The file to serve; `unknown` answers 404, `gone` (as does a missing file) 410. */
export type MediaAnswer = { path: string; mimeType: string } | 'unknown' | 'gone'

/** A text, a file or another address to load; null answers 404. */
export type ForeignAnswer =
  | { text: string; mimeType: string; policy?: string }
  | { path: string; mimeType: string }
  | { redirect: string }
  | null

/** One application window. Panels that a page opens for itself are not among them. */
export interface AppWindow {
  readonly id: string
  readonly closed: boolean
  /** The bounds it has when neither maximised, minimised nor full screen. */
  normalBounds(): Promise<Area>
  setBounds(bounds: Area): Promise<void>
  state(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  /** Brings it to the front, out of the dock if need be. */
  focus(): Promise<void>
  /** A picture of what the window shows there, or null when it shows nothing. */
  capturePage(area: Area): Promise<{ png: Uint8Array; width: number; height: number } | null>
  /** Closes it without asking its page; settles when it is gone. */
  close(): Promise<void>
}

export interface WindowOptions {
  /** Path and query below the page folder, such as `?compare=1`. */
  path?: string
  bounds?: Area
  state?: WindowState
}

export interface RuntimeEvents {
  /** The user asked to close this window. It stays open until `window.close()`. */
  closeRequested: [window: AppWindow]
  /** The window was moved, resized, maximised or restored (noticed within a second or two). */
  boundsChanged: [window: AppWindow]
  /**
   * The page has not answered for about ten seconds. A click on the close button from before that is lost, so the
   * user has to be asked. `over` when it answers again, or is gone.
   */
  hangs: [window: AppWindow, over: AbortSignal]
  /** The page crashed and is being loaded anew; if that happens twice in ten seconds, the window closes. */
  crashed: [window: AppWindow]
  /** The window is gone, for whatever reason. */
  closed: [window: AppWindow]
  /** A display was added, removed or changed (noticed within a second or two). */
  displaysChanged: [displays: Display[]]
  /** The browser is gone: after `quit`, after the last window closed, or because it died. */
  ended: [reason: 'quit' | 'lastWindowClosed' | 'died']
}

export type Handler = (window: AppWindow, ...args: never[]) => unknown

/** A byte array of a call, on its way in; read it once. */
export type IncomingBytes = Readable & { readonly size: number }

export interface Runtime {
  /** Port of the loopback server, for the offscreen browser. */
  readonly port: number
  readonly windows: readonly AppWindow[]
  /** The last window is closed or about to be: no other will open. */
  readonly isEnding: boolean
  /** The window is in its place; its page may still be loading. */
  openWindow(options?: WindowOptions): Promise<AppWindow>
  displays(): Promise<Display[]>

  /**
   * Answers the pages' calls of `method`. Arguments come from a page: check them. Byte arrays are
   * `Uint8Array`s in both directions. A thrown error reaches the caller as its message.
   */
  handle(method: string, answer: Handler): void
  /** The same, but the one byte array in the arguments arrives as a stream (`IncomingBytes`), never held whole. */
  handleStreamed(method: string, answer: Handler): void
  /** Sends a value to the page's listeners of `channel`. A window that is closed gets nothing. */
  push(window: AppWindow, channel: string, value?: unknown): void
  /** What every page that loads from now on finds in `startValues`. */
  setStartValue(name: string, value: unknown): void
  /** Absolute paths of the files that a page parked under this key; '' for each that is no file on disk. */
  pathsOf(window: AppWindow, key: string): Promise<string[]>

  on<Name extends keyof RuntimeEvents>(name: Name, listen: (...args: RuntimeEvents[Name]) => void): () => void

  /** Closes every window (their pages may still save), then the browser. */
  quit(): Promise<void>
}

/** One line of the list of types in a file dialog. */
export interface FileType {
  label: string
  /** Without dots; empty means every file. */
  extensions: readonly string[]
}
