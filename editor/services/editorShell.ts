import { hasInjectionContext, inject, type InjectionKey, type Plugin } from 'vue'
import type { AgentClient, AgentClientSeen, AgentConnection, SaveOutputRequest } from '../../bridge/agent'
import type { AnimateMethods } from '../../bridge/animate'
import type { AppMethods } from '../../bridge/app'
import type { Unsubscribe } from '../../bridge/call'
import type { CaptureMethods } from '../../bridge/capture'
import type { DurabilityMethods, VaultSyncMark } from '../../bridge/durability'
import type { FileMethods } from '../../bridge/files'
import type { LocalMediaMethods } from '../../bridge/localMedia'
import type { LocalOwnerMethods } from '../../bridge/localOwner'
import type { MediaLookMethods } from '../../bridge/mediaLook'
import type { LocalRenderJob, LocalRenderMethods, RenderEvent, RenderVariant } from '../../bridge/localRender'
import type { RenderPlan } from '../../bridge/renderPlan'
import type { RecordingMethods } from '../../bridge/recording'
import type { UpdateMethods } from '../../bridge/updates'
import type { CompareBrief, MenuCommand, WindowMethods } from '../../bridge/windows'

/** Small settings, kept as text. An empty text deletes the key. */
export interface KeyValueStorage {
  get(key: string): string | null
  set(key: string, value: string): void
}

/**
 * Everything that the editor knows of the place it runs in. Ask `currentEditorShell()` at the moment of use and
 * keep no copy: the account session installs a new record each time a workspace is chosen.
 */
export interface EditorShell extends ShellCallbacks {
  platform: 'desktop' | 'web'
  contractVersion?: string
  /** Sent with every API request; without it the server's version floor is not checked. */
  app?: { slug: string; version: string; channel?: string }
  connection: ShellConnection
  capabilities: Partial<ShellCapabilities>
  storage?: KeyValueStorage
  serviceBanner?: { surface: string; version?: string }
}

interface ShellConnection {
  apiBase: string
  /** The chosen workspace. */
  orgId?: string | null
  /** A record makes the editor run its own sign-in; "token" or nothing leaves it to the host. */
  auth?: 'token' | AuthConfig
  getAuthHeaders?: () => AuthHeaders | undefined | Promise<AuthHeaders | undefined>
  onAuthFailure?: (reason: AuthFailure) => void
}

export type AuthHeaders = Record<string, string>
export type AuthFailure = 'unauthorized' | 'forbidden'

export interface AuthConfig {
  mode?: string
  /** False hides account creation. */
  signup?: boolean
  termsUrl?: string
  privacyUrl?: string
  /** Without a key no captcha is loaded and no token sent. */
  recaptchaSiteKey?: string
  /** Where the session is kept; "tovu-mallo-session" when absent. */
  storageKey?: string
  /** The workspace to choose when several are available and none is remembered. */
  preferOrgId?: string
  /** Told of a chosen workspace, and of null at sign-out and expiry. */
  onSession?: (session: { user: AccountUser; orgId: string } | null) => void
}

/** The signed-in person as the server describes them. */
export interface AccountUser {
  id?: string
  firstName?: string | null
  lastName?: string | null
  email?: string
  [field: string]: unknown
}

/** A feature is offered only where its flag is true. */
export interface ShellCapabilities {
  pickFile: boolean
  pickLocation: boolean
  record: boolean
  captureSources: boolean
  systemAudio: boolean
  detachPanels: boolean
  autoUpdate: boolean
  saveFile: boolean
  multiWindow: boolean
  localRender: boolean
  localRenderPlan: boolean
  pickLocalMedia: boolean
  animate: boolean
  agent: boolean
  agentConnect: boolean
  writeFiles: boolean
}

/** What the host can do; test that a callback exists before offering its feature. */
type ShellCallbacks = Partial<DesktopCallbacks>

/** The desktop can do all of it. */
export type DesktopCallbacks = ProjectWindowCallbacks &
  LocalRenderCallbacks &
  AssistantCallbacks &
  Pick<FileMethods, 'downloadToDevice' | 'revealInFolder'> &
  Omit<LocalMediaMethods, 'regrantLocalMedia'> &
  Pick<CaptureMethods, 'listCaptureSources' | 'prepareCapture'> &
  RecordingMethods &
  LocalOwnerMethods &
  MediaLookMethods &
  Pick<AppMethods, 'diskSpace' | 'systemResources' | 'displaySignature'> &
  Pick<UpdateMethods, 'checkForUpdates' | 'updateState' | 'onUpdateState' | 'installUpdate'> &
  Pick<DurabilityMethods, 'stashMedia' | 'releaseStash' | 'stashList' | 'regrantStash'> & {
    projectVault: ProjectVault
  }

interface ProjectWindowCallbacks extends Pick<
  WindowMethods,
  'claimProject' | 'onProjectAlreadyOpen' | 'capturePage'
> {
  openInNewWindow(file: { name: string; data: ArrayBuffer | Uint8Array }): Promise<void>
  /** Empty or null when the window shows no project. */
  setOpenProject(name: string | null): void
  /** Web addresses only, in the system browser. */
  openExternal(url: string): void
  onMenuCommand(handler: (command: MenuCommand) => void): Unsubscribe
  onOpenProjectFile(handler: (file: { name: string; data: ArrayBuffer }) => void): Unsubscribe
  minimizeWindow(): void
  /** The written path, or null when the dialog was cancelled. */
  saveFile(file: SaveFileOptions): Promise<string | null>
  lifecycle: { onCloseRequested(fn: () => void): Unsubscribe; closeNow(): void }
  compareWindows: {
    open(brief: CompareBrief): Promise<boolean>
    take(): Promise<CompareBrief | null>
    resolved(fileId: string): Promise<void>
    onResolved(fn: (resolved: { fileId: string }) => void): Unsubscribe
  }
}

interface SaveFileOptions {
  suggestedName: string
  data: ArrayBuffer | Uint8Array
  /** Without the dot. */
  extension?: string
  mimeType?: string
}

/** Renders on this machine. They reject with a text for people, and answer null when cancelled. */
interface LocalRenderCallbacks extends Pick<
  LocalRenderMethods,
  | 'pendingLocalRender'
  | 'discardPendingLocalRender'
  | 'localRenderStatus'
  | 'acknowledgeLocalRender'
  | 'forgetLocalRenders'
> {
  localRender(
    job: LocalRenderJob,
    onProgress?: (percent: number, stage: string) => void,
  ): Promise<{ path: string; sizeBytes: number }>
  /** Of this id; without one, whatever runs. */
  cancelLocalRender(id?: string): void
  localRenderPlan(plan: RenderPlan, onEvent?: (event: RenderEvent) => void): Promise<LocalRenderOutput | null>
  /** Joins the render of this id, which may have ended; without one, that which runs. */
  attachLocalRender(
    onEvent?: (event: RenderEvent) => void,
    id?: string,
  ): Promise<LocalRenderOutput | { idle: true } | null>
  /** The one of this id; without one, the first. */
  resumePendingLocalRender(
    onEvent?: (event: RenderEvent) => void,
    id?: string,
  ): Promise<LocalRenderOutput | null>
  pauseLocalRender(): void
  resumeLocalRender(): void
}

export interface LocalRenderOutput {
  /** To acknowledge it by. */
  id?: string
  path: string
  sizeBytes: number
  /** `tovu-local://<grant id>`. */
  previewUrl?: string
  variants?: (Omit<RenderVariant, 'previewUrl'> & { previewUrl?: string })[]
  /** The keys of further versions that could not be made. */
  missingVariants?: string[]
  idle?: undefined
}

interface AssistantCallbacks {
  renderAnimation: AnimateMethods['render']
  animationFrame: AnimateMethods['frame']
  cancelAnimation: AnimateMethods['cancel']
  lendToAnimations: AnimateMethods['lend']
  relinkAnimation: AnimateMethods['relink']
  animateChannel: {
    push: AnimateMethods['channelPush']
    listeners: AnimateMethods['channelListeners']
    onListeners: AnimateMethods['onChannelListeners']
  }
  listAgentClients(): Promise<AgentClient[]>
  lastAgentClientSeen(): Promise<AgentClientSeen | null>
  connectAgentClient(id: string): Promise<AgentConnection>
  disconnectAgentClient(id: string): Promise<AgentConnection>
  /** Rejects with a text for people when the file can't be written. */
  saveOutputTo(request: SaveOutputRequest): Promise<{ path: string; sizeBytes: number }>
}

/** The copies of projects on this device. */
export interface ProjectVault {
  write(key: string, json: string, projectName: string, sync?: VaultSyncMark): Promise<boolean>
  add(key: string, line: string): Promise<boolean>
  setAside?(key: string, json: string): Promise<boolean>
  read: DurabilityMethods['vaultRead']
  revisions: DurabilityMethods['vaultRevisions']
  marker(key: string, open: boolean, projectName?: string): Promise<void>
  unclean: DurabilityMethods['vaultUnclean']
  kept: DurabilityMethods['vaultKept']
  forget: DurabilityMethods['vaultForget']
  trouble?: DurabilityMethods['vaultTrouble']
}

const shellKey: InjectionKey<EditorShell> = Symbol('editor shell')
let installed: EditorShell | null = null

/** Makes the record the shell of the whole page, in place of any earlier one. */
export function installEditorShell(shell: EditorShell | null): void {
  installed = shell
}

/** A plugin that gives one application a shell of its own: `app.use(createEditorShell({ … }))`. */
export function createEditorShell(shell: EditorShell): Plugin {
  return { install: app => void app.provide(shellKey, shell) }
}

/** The shell of the application whose component is being set up, else the page's, else null. */
export function currentEditorShell(): EditorShell | null {
  const provided = hasInjectionContext() ? inject(shellKey, null) : null
  return provided ?? installed
}

export function requireEditorShell(): EditorShell {
  const shell = currentEditorShell()
  if (shell) return shell
  throw new Error(
    '[@tovu/mallo] No shell installed. Call app.use(createEditorShell({ ... })) before mounting the editor.',
  )
}

/** The API's base address as the host gave it; empty without a shell. */
export function apiBaseConfig(): { public: { apiBase: string } } {
  return { public: { apiBase: currentEditorShell()?.connection.apiBase ?? '' } }
}
