import type { Ask, PageRect, Subscribe, Unsubscribe } from './call'

/** A project file on its way between shell and page. */
interface ProjectFile {
  name: string
  data: Uint8Array
}

/** One side of a comparison, shown read-only in a window of its own. */
export interface CompareBrief {
  fileId: string
  side: 'local' | 'cloud'
  projectName?: string
  /** The local side's composition, as plain data. */
  composition?: unknown
  savedAtMs?: number
}

interface PageCapture {
  /** A PNG. */
  dataUrl: string
  width: number
  height: number
}

export type MenuCommand = 'about' | 'account' | 'connections' | 'storage' | 'switchWorkspace' | 'signOut'

export interface WindowCalls {
  'tovu:open-project-ready': () => void
  'tovu:open-in-new-window': (file: ProjectFile) => { ok: true }
  'tovu:claim-project': (name: string) => boolean
  'tovu:set-open-project': (name: string | null) => void
  'tovu:open-external': (url: string) => void
  'tovu:deep-link-ready': () => void
  'tovu:minimize-window': () => void
  'tovu:titlebar-theme': (dark: boolean) => void
  'tovu:close-now': () => void
  'tovu:open-compare': (brief: CompareBrief) => boolean
  'tovu:take-compare': () => CompareBrief | null
  'tovu:compare-resolved': (resolved: { fileId: string }) => void
  'tovu:capture-page': (rect: Partial<PageRect>) => PageCapture | null
  'tovu:new-window': () => void
  'tovu:quit': () => void
  'tovu:window-focused': () => void
}

export interface WindowPushes {
  'tovu:open-project-file': ProjectFile
  'tovu:project-already-open': undefined
  'tovu:menu-save': undefined
  'tovu:menu-command': MenuCommand
  'tovu:deep-link': string
  'tovu:fullscreen': boolean
  'tovu:close-requested': undefined
  'tovu:compare-resolved': { fileId: string }
}

export interface WindowMethods {
  /** Subscribing also tells the shell that this window takes project files. */
  onOpenProjectFile: Subscribe<ProjectFile>
  openInNewWindow: Ask<WindowCalls['tovu:open-in-new-window']>
  /** False when another window shows the project; that window has been brought forward. */
  claimProject: Ask<WindowCalls['tovu:claim-project']>
  /** The project this window shows; empty or null for none. */
  setOpenProject: Ask<WindowCalls['tovu:set-open-project']>
  onProjectAlreadyOpen: Subscribe
  onMenuSave: Subscribe
  onMenuCommand: Subscribe<MenuCommand>
  newWindow: Ask<WindowCalls['tovu:new-window']>
  /** Closes every window, without asking their pages. */
  quit: Ask<WindowCalls['tovu:quit']>
  /** Opens http and https addresses in the system browser; ignores others. */
  openExternal: Ask<WindowCalls['tovu:open-external']>
  /** Subscribing also tells the shell that this window takes deep links. */
  onDeepLink: Subscribe<string>
  onFullscreen: Subscribe<boolean>
  minimizeWindow: Ask<WindowCalls['tovu:minimize-window']>
  setTitlebarTheme: Ask<WindowCalls['tovu:titlebar-theme']>
  /** The window waits for `closeNow`, for at most 15 seconds. */
  onCloseRequested: Subscribe
  closeNow(): void
  openCompare: Ask<WindowCalls['tovu:open-compare']>
  /** What this window was opened to show: answered once, then null. */
  takeCompare: Ask<WindowCalls['tovu:take-compare']>
  compareResolved(fileId: string): Promise<void>
  onCompareResolved(fn: (resolved: { fileId: string }) => void): Unsubscribe
  /** A picture of this window's own pixels; null when there is nothing to see. */
  capturePage: Ask<WindowCalls['tovu:capture-page']>
}
