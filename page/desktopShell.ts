/*
 * Adapts the desktop shell to the interface the editor is written against. Facts that have to be
 * asked for are gathered first, asynchronously; the build that follows is synchronous and turns
 * them into capabilities and a connection. Five groups of callbacks are then spread into one flat
 * object, so names have to be unique across the groups. Many callbacks are the shell's own
 * functions passed on as they are, while the rest reorder arguments, convert bytes, drop promises
 * or turn a refusal into a thrown error.
 */
import type { RenderPlanAnswer } from '../bridge/localRender'
import type { TovuShell } from '../bridge/tovuShell'
import type {
  DesktopCallbacks,
  EditorShell,
  KeyValueStorage,
  LocalRenderOutput,
  ShellCapabilities,
} from '../editor/services/editorShell'
import type { AppMenu } from './appMenu'

/** What only the running shell can tell, asked once at page start. */
export interface ShellFacts {
  /**
   * `0.0.0` when the shell could not say.
   */
  version: string
  /** A copy run from source is updated by its owner. */
  canUpdate: boolean
  apiBase: string
  /**
   * Switches on both ways to render, by job and by plan.
   */
  canRender: boolean
  canRecordDeviceAudio: boolean
}

/**
 * The four questions run side by side. Three have a fallback, so a failure there costs only a
 * feature or the version number. `apiBase` has none: if it fails, the whole call rejects.
 */
export async function askShellFacts(shell: TovuShell): Promise<ShellFacts> {
  const [info, apiBase, canRender, deviceAudio] = await Promise.all([
    shell.appInfo().catch(() => null),
    shell.apiBase(),
    shell.localRenderAvailable().catch(() => false),
    shell.systemAudioSupport().catch(() => ({ ok: false })),
  ])
  // A failed `appInfo` is null here, which gives `0.0.0` and no updates. `||` lets an empty
  // version end as `0.0.0` too.
  return {
    version: info?.version || '0.0.0',
    canUpdate: info?.packaged ?? false,
    apiBase,
    canRender,
    canRecordDeviceAudio: deviceAudio.ok,
  }
}

/** The desktop as the editor sees it. */
export function buildDesktopShell(
  shell: TovuShell,
  facts: ShellFacts,
  storage: KeyValueStorage,
  menu: AppMenu,
): EditorShell & DesktopCallbacks {
  // The callbacks are spread last, so one named like a field above them would replace that field.
  return {
    platform: 'desktop',
    contractVersion: '1.15.0',
    serviceBanner: { surface: 'desktop' },
    app: { slug: 'tovu-mallo-desktop', version: facts.version },
    connection: {
      apiBase: facts.apiBase,
      auth: {
        mode: 'login',
        signup: true,
        termsUrl: import.meta.env.VITE_TERMS_URL,
        privacyUrl: import.meta.env.VITE_PRIVACY_URL,
        recaptchaSiteKey: import.meta.env.VITE_RECAPTCHA_SITE_KEY,
      },
    },
    capabilities: capabilitiesOf(facts),
    storage,
    ...windowCallbacks(shell, menu),
    ...renderCallbacks(shell),
    ...fileCallbacks(shell),
    ...assistantCallbacks(shell),
    ...updateCallbacks(shell),
  }
}

/**
 * Four entries follow the facts, the others are fixed for the desktop. The render callbacks exist
 * even when `canRender` is false, so their presence says nothing about whether rendering is
 * possible.
 */
function capabilitiesOf(facts: ShellFacts): ShellCapabilities {
  return {
    pickFile: false,
    pickLocation: false,
    record: true,
    captureSources: false, // the browser's own picker serves
    systemAudio: facts.canRecordDeviceAudio,
    detachPanels: true,
    autoUpdate: facts.canUpdate,
    saveFile: true,
    multiWindow: true,
    localRender: facts.canRender,
    localRenderPlan: facts.canRender,
    pickLocalMedia: true,
    animate: true,
    agent: true,
    agentConnect: true,
    writeFiles: true,
  }
}

/**
 * Functions handed over bare are no longer called on `shell`, so they have to work without it as
 * their `this`. `satisfies` checks the group against the editor's interface and still keeps its
 * exact type for the spread.
 */
function windowCallbacks(shell: TovuShell, menu: AppMenu) {
  return {
    openInNewWindow: async ({ name, data }) => {
      await shell.openInNewWindow({ name, data: new Uint8Array(data) })
    },
    // `void` drops the promise: the editor can neither wait for the shell here nor learn of a
    // failure.
    setOpenProject: name => void shell.setOpenProject(name),
    claimProject: shell.claimProject,
    onProjectAlreadyOpen: shell.onProjectAlreadyOpen,
    openExternal: url => void shell.openExternal(url),
    displaySignature: shell.displaySignature,
    onMenuCommand: menu.onCommand,
    saveFile: ({ suggestedName, data, extension }) =>
      shell.saveFile({ suggestedName, data: new Uint8Array(data), extension }),
    // A byte array may be a view into a larger buffer, and its `.buffer` would then be all of
    // that. Copying first gives exactly the bytes meant: a view of 10 bytes in a buffer of 1000
    // yields 10.
    onOpenProjectFile: handler =>
      shell.onOpenProjectFile(({ name, data }) => handler({ name, data: new Uint8Array(data).buffer })),
    minimizeWindow: () => void shell.minimizeWindow(),
    capturePage: shell.capturePage,
    lifecycle: { onCloseRequested: shell.onCloseRequested, closeNow: shell.closeNow },
    compareWindows: {
      // Through JSON text, since the brief may hold reactive objects, which can't be copied across.
      open: brief => shell.openCompare(JSON.parse(JSON.stringify(brief))),
      take: shell.takeCompare,
      resolved: shell.compareResolved,
      onResolved: shell.onCompareResolved,
    },
  } satisfies Partial<EditorShell>
}

function renderCallbacks(shell: TovuShell) {
  return {
    // A size that the shell leaves out becomes 0, so 0 can also mean unknown.
    async localRender(job, onProgress) {
      const { path, sizeBytes } = accepted(await shell.localRender(job, onProgress))
      return { path, sizeBytes: sizeBytes ?? 0 }
    },
    cancelLocalRender: id => void shell.cancelLocalRender(id),
    // Callers can tell two endings apart: a refused plan throws, a cancelled one resolves to null.
    localRenderPlan: async (plan, onEvent) => outputOf(accepted(await shell.localRenderPlan(plan, onEvent))),
    // The editor passes the handler first, the shell takes the id first. There are three results
    // besides a failure: `idle`, null for a cancelled render, or the output.
    async attachLocalRender(onEvent, id) {
      const answer = accepted(await shell.attachLocalRender(id, onEvent))
      // The `in` test comes first because not every form of the answer has `idle`. The cast
      // afterwards rests on this check alone.
      return 'idle' in answer && answer.idle ? { idle: true } : outputOf(answer as RenderAccepted)
    },
    resumePendingLocalRender: async (onEvent, id) =>
      outputOf(accepted(await shell.resumePendingLocalRender(id, onEvent))),
    pauseLocalRender: () => void shell.pauseLocalRender(),
    resumeLocalRender: () => void shell.resumeLocalRender(),
    pendingLocalRender: shell.pendingLocalRender,
    discardPendingLocalRender: shell.discardPendingLocalRender,
    localRenderStatus: shell.localRenderStatus,
    acknowledgeLocalRender: shell.acknowledgeLocalRender,
    forgetLocalRenders: shell.forgetLocalRenders,
  } satisfies Partial<EditorShell>
}

/** The shell refuses with a text for people; the editor expects a failure. */
function accepted<Answer extends { ok: boolean }>(
  answer: Answer,
  fallback = 'The render failed.',
): Extract<Answer, { ok: true }> {
  if (answer.ok) return answer as Extract<Answer, { ok: true }>
  const { error } = answer as { error?: string }
  // An empty text counts as no text: `{ ok: false, error: '' }` throws the fallback.
  throw new Error(error || fallback)
}

/**
 * Cancelling counts as `ok`, so a cancelled render is among these and `outputOf` has to sort it
 * out.
 */
type RenderAccepted = Extract<RenderPlanAnswer, { ok: true }>

/**
 * Copies field by field, so whatever else the shell sends stays behind. Without a preview the key
 * `previewUrl` is absent, not undefined; `variants` in contrast is there in any output, undefined
 * when the shell sent none.
 */
function outputOf(answer: RenderAccepted): LocalRenderOutput | null {
  if (answer.cancelled) return null
  const { id, path, sizeBytes, previewUrl, variants, missingVariants } = answer
  return {
    id,
    path,
    sizeBytes: sizeBytes ?? 0,
    ...(previewUrl && { previewUrl }),
    variants: variants?.map(({ previewUrl: url, ...variant }) => ({
      ...variant,
      ...(url && { previewUrl: url }),
    })),
    ...(missingVariants && { missingVariants }),
  }
}

function fileCallbacks(shell: TovuShell) {
  return {
    downloadToDevice: shell.downloadToDevice,
    revealInFolder: shell.revealInFolder,
    pickLocalMedia: shell.pickLocalMedia,
    grantDroppedMedia: shell.grantDroppedMedia,
    grantLocalPaths: shell.grantLocalPaths,
    forgetLocalMedia: shell.forgetLocalMedia,
    giveBackLocalMedia: shell.giveBackLocalMedia,
    listCaptureSources: shell.listCaptureSources,
    prepareCapture: shell.prepareCapture,
    beginTake: shell.beginTake,
    addToTake: shell.addToTake,
    finishTake: shell.finishTake,
    localOwner: shell.localOwner,
    signInLocalOwner: shell.signInLocalOwner,
    lookIntoMedia: shell.lookIntoMedia,
    listenToMedia: shell.listenToMedia,
    diskSpace: shell.diskSpace,
    systemResources: shell.systemResources,
    stashMedia: shell.stashMedia,
    releaseStash: shell.releaseStash,
    stashList: shell.stashList,
    regrantStash: shell.regrantStash,
    projectVault: {
      // The editor passes separate arguments where the shell takes one record, so a new argument
      // has to be added on both sides of the arrow.
      write: (key, json, projectName, sync) => shell.vaultWrite({ key, json, projectName, sync }),
      add: (key, line) => shell.vaultAdd({ key, line }),
      setAside: (key, json) => shell.vaultSetAside({ key, json }),
      read: shell.vaultRead,
      revisions: shell.vaultRevisions,
      marker: (key, open, projectName) => shell.vaultMarker({ key, open, projectName }),
      unclean: shell.vaultUnclean,
      kept: shell.vaultKept,
      forget: shell.vaultForget,
      trouble: shell.vaultTrouble,
    },
  } satisfies Partial<EditorShell>
}

function assistantCallbacks({ animate, agent }: TovuShell) {
  return {
    renderAnimation: animate.render,
    animationFrame: animate.frame,
    cancelAnimation: animate.cancel,
    lendToAnimations: animate.lend,
    relinkAnimation: animate.relink,
    animateChannel: {
      push: animate.channelPush,
      listeners: animate.channelListeners,
      onListeners: animate.onChannelListeners,
    },
    // This and the next callback each ask the shell anew, so their answers may stem from different
    // moments.
    listAgentClients: async () => (await agent.clients()).clients ?? [],
    lastAgentClientSeen: async () => (await agent.clients()).lastSeen ?? null,
    connectAgentClient: agent.connect,
    disconnectAgentClient: agent.disconnect,
    async saveOutputTo(request) {
      // Refusals follow the same rule as those of renders, but with a fallback text that fits a
      // file.
      const { path, sizeBytes } = accepted(await agent.saveOutput(request), 'Could not write that file.')
      return { path, sizeBytes: sizeBytes ?? 0 }
    },
  } satisfies Partial<EditorShell>
}

function updateCallbacks(shell: TovuShell) {
  return {
    checkForUpdates: shell.checkForUpdates,
    updateState: shell.updateState,
    onUpdateState: shell.onUpdateState,
    installUpdate: shell.installUpdate,
  } satisfies Partial<EditorShell>
}
