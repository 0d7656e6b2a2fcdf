/*
 * Turns the page's method calls into messages on named channels, and the shell's pushes into
 * callbacks. Requests go through `ask` to `host.call`, subscriptions through `hear` to `host.on`,
 * and the small helpers built on these two give each method its shape: plain request, message
 * without an answer, subscription, or request with progress. The channel maps in `ShellCalls` and
 * `ShellPushes` type both sides. The one value kept here is the display signature, which starts
 * from the host's start values and is replaced by pushes.
 */
import type { AgentMethods } from './agent'
import type { AnimateMethods } from './animate'
import type { AppMethods } from './app'
import type { Unsubscribe } from './call'
import type { CaptureMethods } from './capture'
import type { DurabilityMethods } from './durability'
import type { FileMethods } from './files'
import type { PageHost } from './host'
import type { LocalMediaMethods } from './localMedia'
import type { LocalOwnerMethods } from './localOwner'
import type { LocalRenderMethods } from './localRender'
import type { MediaLookMethods } from './mediaLook'
import type { RecordingMethods } from './recording'
import type { ShellCalls, ShellPushes } from './shellCalls'
import type { UpdateMethods } from './updates'
import type { WindowMethods } from './windows'

/** The page's only door to the shell. */
export interface TovuShell
  extends
    AppMethods,
    WindowMethods,
    LocalMediaMethods,
    LocalOwnerMethods,
    MediaLookMethods,
    CaptureMethods,
    RecordingMethods,
    LocalRenderMethods,
    FileMethods,
    DurabilityMethods,
    UpdateMethods {
  /**
   * These two stay objects of their own, so that short names such as `cancel` and `ready` don't
   * mix with the flat methods.
   */
  animate: AnimateMethods
  agent: AgentMethods
}

/**
 * Taken from the map of calls, so a misspelt channel, or one that the map lacks, doesn't compile.
 */
type Channel = keyof ShellCalls
type PushChannel = keyof ShellPushes

/** The part of `window` that tells when it gets the focus. */
interface FocusSource {
  /**
   * `createTovuShell` takes it as `Partial` and calls it with `?.`, so it also runs where the
   * global object has no such method.
   */
  addEventListener(type: 'focus', listener: () => void): void
}

/** Builds `tovuShell` on what the window runtime gives the page. It translates calls and decides nothing. */
export function createTovuShell(
  host: PageHost,
  view: Partial<FocusSource> = globalThis as object,
): TovuShell {
  // The arguments travel as one array. The cast is a promise to the compiler only: nothing checks
  // at run time that the answer has the type the map states.
  const ask = <C extends Channel>(channel: C, ...args: Parameters<ShellCalls[C]>) =>
    host.call(channel, args) as Promise<ReturnType<ShellCalls[C]>>

  // Makes a method of a channel whose arguments the page passes just as the shell takes them.
  // Methods that reshape their arguments call `ask` themselves.
  const asking =
    <C extends Channel>(channel: C) =>
    (...args: Parameters<ShellCalls[C]>) =>
      ask(channel, ...args)

  /** Sends without waiting. What can't be sent throws at the call; a shell that is gone needs no answer. */
  const send = <C extends Channel>(channel: C, ...args: Parameters<ShellCalls[C]>) => {
    // Catches only the rejected promise, which would otherwise surface as an unhandled rejection;
    // an error thrown by `host.call` itself still reaches the caller.
    ask(channel, ...args).catch(() => {})
  }

  // Hands back the host's own unsubscribe function; whoever drops it can't stop listening.
  const hear = <C extends PushChannel>(channel: C, fn: (payload: ShellPushes[C]) => void): Unsubscribe =>
    host.on(channel, payload => fn(payload as ShellPushes[C]))

  const hearing =
    <C extends PushChannel>(channel: C) =>
    (fn: (payload: ShellPushes[C]) => void) =>
      hear(channel, fn)

  /** For pushes without a payload, whose listeners are called without arguments. */
  const hearingOnly = (channel: PushChannel) => (fn: () => void) => hear(channel, () => fn())

  // Listens to a push channel for just as long as one request runs. Pushes aren't matched to the
  // request: the listener gets whatever arrives on the channel meanwhile.
  async function during<C extends PushChannel, Answer>(
    channel: C,
    onEvent: ((event: ShellPushes[C]) => void) | undefined,
    request: () => Promise<Answer>,
  ): Promise<Answer> {
    // Subscribes before the request goes out, or the first events could be missed. Without a
    // listener, `stop` is undefined and nothing is subscribed.
    const stop = onEvent && hear(channel, onEvent)
    try {
      // The `await` is needed: returning the bare promise would run `finally`, and so end the
      // listening, as soon as the request was sent.
      return await request()
    } finally {
      stop?.()
    }
  }

  // Anything but a non-empty string becomes "unknown", so "0,0,2x2@1" stays as it is while a
  // missing start value doesn't.
  const signatureOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : 'unknown')
  // Held here so that `displaySignature()` can answer at once, without a promise. The subscription
  // below is never ended; it lasts as long as the host keeps it.
  let displaySignature = signatureOf(host.startValues['tovu:display-signature'])
  hear('tovu:displays-changed', signature => (displaySignature = signatureOf(signature)))

  // Files and links from outside go to the window that was used last.
  view.addEventListener?.('focus', () => send('tovu:window-focused'))

  return {
    apiBase: asking('tovu:api-base'),
    appInfo: asking('tovu:app-info'),
    systemResources: asking('tovu:system-resources'),
    diskSpace: asking('tovu:disk-space'),
    storeRead: asking('tovu:store-read'),
    storeWrite: asking('tovu:store-write'),
    onStoreChanged: hearing('tovu:store-changed'),
    displaySignature: () => displaySignature,

    localOwner: asking('tovu:local-owner'),
    signInLocalOwner: asking('tovu:sign-in-local-owner'),
    lookIntoMedia: asking('tovu:look-into-media'),
    listenToMedia: asking('tovu:listen-to-media'),

    // Listens first and reports ready second, so that a file sent in reply finds its listener.
    // Each subscription reports again; unsubscribing tells the shell nothing.
    onOpenProjectFile: fn => {
      const stop = hear('tovu:open-project-file', fn)
      send('tovu:open-project-ready')
      return stop
    },
    openInNewWindow: asking('tovu:open-in-new-window'),
    claimProject: asking('tovu:claim-project'),
    setOpenProject: asking('tovu:set-open-project'),
    onProjectAlreadyOpen: hearingOnly('tovu:project-already-open'),
    onMenuSave: hearingOnly('tovu:menu-save'),
    onMenuCommand: hearing('tovu:menu-command'),
    newWindow: asking('tovu:new-window'),
    quit: asking('tovu:quit'),
    openExternal: asking('tovu:open-external'),
    // The same order as in `onOpenProjectFile`, for the same reason.
    onDeepLink: fn => {
      const stop = hear('tovu:deep-link', fn)
      send('tovu:deep-link-ready')
      return stop
    },
    onFullscreen: fn => hear('tovu:fullscreen', full => fn(Boolean(full))),
    minimizeWindow: asking('tovu:minimize-window'),
    setTitlebarTheme: asking('tovu:titlebar-theme'),
    onCloseRequested: hearingOnly('tovu:close-requested'),
    // Returns nothing to await, and a rejected call goes unnoticed.
    closeNow: () => send('tovu:close-now'),
    openCompare: asking('tovu:open-compare'),
    takeCompare: asking('tovu:take-compare'),
    compareResolved: fileId => ask('tovu:compare-resolved', { fileId }),
    onCompareResolved: hearing('tovu:compare-resolved'),
    capturePage: asking('tovu:capture-page'),

    pickLocalMedia: asking('tovu:pick-local-media'),
    forgetLocalMedia: asking('tovu:forget-local-media'),
    giveBackLocalMedia: asking('tovu:give-back-local-media'),
    regrantLocalMedia: asking('tovu:regrant-local-media'),
    // Shares its channel with `grantDroppedMedia`: an array means paths, an object with `parked`
    // means files left with the host.
    grantLocalPaths: paths => ask('tovu:grant-dropped-media', paths),
    // The files are parked before the call is made, since the message carries only what `park`
    // returns for them.
    grantDroppedMedia: files => ask('tovu:grant-dropped-media', { parked: host.park(files) }),

    listCaptureSources: options => ask('tovu:capture-sources', options?.types),
    prepareCapture: asking('tovu:prepare-capture'),
    systemAudioSupport: asking('tovu:system-audio-support'),
    beginTake: asking('tovu:begin-take'),
    addToTake: asking('tovu:add-to-take'),
    finishTake: asking('tovu:finish-take'),

    localRenderAvailable: asking('tovu:local-render-available'),
    // Spreads the event into two arguments: `{ percent: 5, stage: 'Audio' }` calls `onProgress(5,
    // 'Audio')`. Without `onProgress` the `&&` yields undefined, and `during` subscribes to
    // nothing.
    localRender: (job, onProgress) =>
      during(
        'tovu:local-render-progress',
        onProgress && (({ percent, stage }) => onProgress(percent, stage)),
        () => ask('tovu:local-render', job),
      ),
    cancelLocalRender: asking('tovu:local-render-cancel'),
    // The three methods with this event channel may hear of other renders that the window follows,
    // so a listener should look at the event's `id`.
    localRenderPlan: (plan, onEvent) =>
      during('tovu:local-render-event', onEvent, () => ask('tovu:local-render-plan', plan)),
    localRenderStatus: asking('tovu:local-render-status'),
    // Without an id the call still carries one argument, which is undefined.
    attachLocalRender: (id, onEvent) =>
      during('tovu:local-render-event', onEvent, () => ask('tovu:local-render-attach', id)),
    acknowledgeLocalRender: asking('tovu:local-render-ack'),
    forgetLocalRenders: asking('tovu:local-render-forget'),
    pauseLocalRender: asking('tovu:local-render-pause'),
    resumeLocalRender: asking('tovu:local-render-resume'),
    pendingLocalRender: asking('tovu:local-render-pending'),
    resumePendingLocalRender: (id, onEvent) =>
      during('tovu:local-render-event', onEvent, () => ask('tovu:local-render-resume-pending', id)),
    discardPendingLocalRender: asking('tovu:local-render-discard-pending'),

    saveFile: asking('tovu:save-file'),
    downloadToDevice: (request, onEvent) =>
      during('tovu:download-progress', onEvent, () => ask('tovu:download-to-device', request)),
    revealInFolder: asking('tovu:reveal-in-folder'),

    stashMedia: asking('tovu:stash-media'),
    releaseStash: asking('tovu:release-stash'),
    stashList: asking('tovu:stash-list'),
    regrantStash: asking('tovu:regrant-stash'),
    vaultWrite: asking('tovu:vault-write'),
    vaultAdd: asking('tovu:vault-add'),
    vaultSetAside: asking('tovu:vault-set-aside'),
    vaultRead: asking('tovu:vault-read'),
    vaultRevisions: asking('tovu:vault-revisions'),
    vaultMarker: asking('tovu:vault-marker'),
    vaultUnclean: asking('tovu:vault-unclean'),
    vaultKept: asking('tovu:vault-kept'),
    vaultForget: asking('tovu:vault-forget'),
    vaultTrouble: asking('tovu:vault-trouble'),

    onUpdateReady: hearingOnly('tovu:update-ready'),
    updateState: asking('tovu:update-state'),
    onUpdateState: hearing('tovu:update-state'),
    installUpdate: asking('tovu:install-update'),
    checkForUpdates: asking('tovu:check-updates'),

    animate: {
      render: (request, onEvent) =>
        during('tovu:animate-progress', onEvent, () => ask('tovu:animate-render', request)),
      frame: asking('tovu:animate-frame'),
      cancel: asking('tovu:animate-cancel'),
      lend: asking('tovu:animate-lend'),
      relink: asking('tovu:animate-relink'),
      channelPush: asking('tovu:animate-channel-push'),
      channelListeners: asking('tovu:animate-channel-listeners'),
      onChannelListeners: hearing('tovu:animate-channel-listeners'),
    },

    agent: {
      ready: asking('tovu:agent-ready'),
      onCall: hearing('tovu:agent-call'),
      // Folds both arguments into one object; the id tells which call the result belongs to.
      reply: (id, result) => send('tovu:agent-result', { id, result }),
      saveOutput: asking('tovu:agent-save-output'),
      endpoint: asking('tovu:agent-endpoint'),
      clients: asking('tovu:agent-clients'),
      connect: asking('tovu:agent-connect'),
      disconnect: asking('tovu:agent-disconnect'),
    },
  }
}
