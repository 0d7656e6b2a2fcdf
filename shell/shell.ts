/*
 * Wires the application together. The data folder and the store come first, then the browser
 * runtime and, where no API address is configured, a local cloud start side by side. The parts
 * that serve windows are built on these, and their answers are merged into one table, registered
 * channel by channel before the first window opens. Closed and crashed windows are reported back
 * to the parts that keep something about them. The runtime's 'ended' event drives an ordered
 * shutdown, whose outcome is the promise `ended`.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LocalRenderCalls } from '../bridge/localRender'
import type { ShellCalls } from '../bridge/shellCalls'
import { findOnPath } from '../platform/findBrowser'
import { openExternal } from '../platform/openOutside'
import { startRuntime } from '../platform/runtime'
import type { Launch } from '../platform/singleInstance'
import { registerAgent } from './agent/registerAgent'
import { AnimationPages } from './animate/animationPages'
import { registerAnimate } from './animate/registerAnimate'
import { appAnswers } from './appCalls'
import { textOr, type Answers } from './calls'
import { browserCapture, CaptureSources } from './captureSources'
import { CompareWindows } from './compareWindows'
import { prepareDataFolder } from './dataFolder'
import { DeepLinks } from './deepLinks'
import { displaySignature } from './displays'
import { EditorWindows } from './editorWindows'
import { fileAnswers } from './fileCalls'
import { offerToClose } from './hungWindow'
import { ImagePreviews } from './imagePreviews'
import { KeyValueStore } from './keyValueStore'
import { startLocalCloud } from './localCloud'
import { LocalMedia } from './localMedia'
import { localMediaAnswers, servedMedia } from './mediaCalls'
import { mediaLookAnswers } from './mediaLook'
import { MediaStash, stashAnswers } from './mediaStash'
import { pagePolicy } from './pagePolicy'
import { ProjectOpens } from './projectOpens'
import { ProjectVault, vaultAnswers } from './projectVault'
import { recordingAnswers, RecordingTakes } from './recordingTakes'
import { registerRender } from './render/registerRender'
import { depsForRender } from './rooms'
import { askWhereToSave } from './saveDialog'
import type { Settings } from './settings'
import { launchCommand, registerWithSystem } from './systemHandlers'
import { Updates } from './updates'
import { UpdateFeed } from './updatesFeed'

export interface Shell {
  /** A later launch was handed over to this one. */
  onSecondLaunch(launch: Launch): Promise<void>
  /**
   * Writes the store and has the runtime quit. Whoever needs all the rest written too waits for
   * `ended`.
   */
  quit(): Promise<void>
  /** It has no window any more, and takes no launch. */
  readonly isEnding: boolean
  /** Settles when the last window is closed and everything is written; false when the browser died. */
  ended: Promise<boolean>
}

/** Starts the application and shows its first window. */
export async function startShell(settings: Settings, appDir: string, launch: Launch): Promise<Shell> {
  const { dataDir } = settings
  // Has to be finished before the store, the media, the vault and the browser profile are given
  // this folder.
  await prepareDataFolder(dataDir)
  const { version } = JSON.parse(readFileSync(join(appDir, 'package.json'), 'utf8')) as { version: string }
  const store = await KeyValueStore.open(join(dataDir, 'tovu-mallo-store.json'))
  const media = new LocalMedia(dataDir, store)
  const findFfmpeg = () => settings.ffmpeg ?? findOnPath(['ffmpeg'])
  const previews = new ImagePreviews(dataDir, findFfmpeg)
  const vault = new ProjectVault(dataDir)
  const animationPages = new AnimationPages(join(appDir, 'dist/page/fonts'))
  const runtimeStart = startRuntime({
    profile: join(dataDir, 'browser'),
    headless: settings.headless,
    debugPort: settings.debugPort,
    flags: settings.browserFlags,
    name: 'tovu-mallo',
    pageFolder: join(appDir, 'dist/page'),
    // `apiBase` is a const declared further down, so the arrow must not be called before that line
    // has run: reading it earlier throws.
    pagePolicy: () => pagePolicy(apiBase), // no page loads before the first window is opened
    media: id => servedMedia(media, previews, id),
    foreign: path => animationPages.answer(path),
  })
  const cloudStart =
    settings.apiBase === null
      ? startLocalCloud(join(appDir, 'dist/node/cloud.js'), dataDir, id => media.pathForGrant(id))
      : null
  // Both were begun above and overlap, so this takes as long as the slower one.
  const [runtime, cloud] = await Promise.all([runtimeStart, cloudStart])
  const apiBase = settings.apiBase ?? cloud?.apiBase ?? ''

  // `windows` and `updates` need each other. The arrow looks up `updates` only when it is called,
  // which must not happen before the const below is set.
  const windows: EditorWindows = new EditorWindows(runtime, store, () => void updates.checkForNewWindow())
  const feed =
    settings.updateFeed === null
      ? null
      : new UpdateFeed(settings.updateFeed, {
          version,
          folder: join(dataDir, 'updates'),
          // Goes past the shell's own `quit`: `isQuitting` stays false, and `isEnding` then
          // depends on the runtime alone.
          quit: () => runtime.quit(),
        })
  if (!settings.headless) runtime.on('hangs', (window, over) => void offerToClose(window, over))
  const updates = new Updates(feed, windows, join(dataDir, 'logs/updater.log'), version)
  const opens = new ProjectOpens(windows)
  const links = new DeepLinks(windows)
  const compare = new CompareWindows(windows)
  const agent = registerAgent(windows, appDir, version, media.rendersDir)
  runtime.on('closed', window => {
    for (const list of [opens, links, compare, agent]) list.forget(window)
  })
  // Unlike a closing, this leaves `compare` out, so it is not told to forget the window.
  runtime.on('crashed', window => {
    for (const list of [opens, links, agent]) list.forget(window) // its new page will speak for itself
  })

  // Comes before `animate`, which shares its finder.
  const renderer = registerRender(depsForRender(runtime, media, settings, appDir))
  const animate = registerAnimate(runtime, dataDir, {
    pages: animationPages,
    finder: renderer.finder,
    media,
    push: windows.push,
  })

  // Should two parts answer the same channel, the later spread wins silently. With a local cloud,
  // `appAnswers` gets its `ready` in place of a plain address.
  const answers: Answers<Omit<ShellCalls, keyof LocalRenderCalls>> = {
    ...appAnswers(settings, cloud?.ready ?? apiBase, version, store, windows, runtime),
    ...windows.answers,
    ...opens.answers,
    ...links.answers,
    ...compare.answers,
    'tovu:local-owner': () => cloud?.owner() ?? null,
    'tovu:sign-in-local-owner': () => cloud?.signInOwner() ?? null,
    'tovu:open-external': (_from, url) => openExternal(textOr(url, '')),
    ...localMediaAnswers(media, runtime, settings.pickFiles),
    ...mediaLookAnswers(media, findFfmpeg),
    ...new CaptureSources(browserCapture).answers,
    ...recordingAnswers(new RecordingTakes(media, findFfmpeg)),
    ...fileAnswers(media, askWhereToSave, windows.push),
    ...stashAnswers(new MediaStash(media)),
    ...vaultAnswers(vault, () => store.flush()),
    ...updates.answers,
    ...agent.answers,
    ...animate.answers,
  }
  for (const [channel, answer] of Object.entries(answers)) {
    // These two channels are registered as streamed, the others as plain calls. A further streamed
    // channel has to be named here as well.
    if (channel === 'tovu:stash-media' || channel === 'tovu:animate-lend')
      runtime.handleStreamed(channel, answer)
    else runtime.handle(channel, answer)
  }

  // Set before the first window opens, so that its page can start with it. On a change the start
  // value is renewed before the push: later pages begin with the new signature, and open ones are
  // told.
  runtime.setStartValue('tovu:display-signature', displaySignature(await runtime.displays()))
  runtime.on('displaysChanged', displays => {
    const signature = displaySignature(displays)
    runtime.setStartValue('tovu:display-signature', signature)
    windows.pushToAll('tovu:displays-changed', signature)
  })

  const ended = new Promise<boolean>(done => {
    // The order matters: renders and animations stop first, then the store and the vault are
    // written, and the cloud stops last. When the browser died, the vault's markers are left in
    // place and the result is false.
    runtime.on('ended', async reason => {
      renderer.abandonForQuit()
      await animate.quit()
      await store.flush() // copies of projects wait for it
      await vault.settled()
      if (reason !== 'died') await vault.clearMarkers()
      await cloud?.stop()
      done(reason !== 'died')
    })
  })

  // Files named at the start wait for the first window's page.
  await opens.openFrom(launch.argv, launch.cwd)
  await windows.create()
  // Raised only once the first window exists; the launch files taken above still had none to go
  // to.
  opens.started = true
  links.started = true
  // The window is already open by now; only the caller of `startShell` waits for the local cloud.
  await cloud?.ready
  void renderer.sweepOldRenders()
  void agent.start()
  // A run without an update feed, or a headless one, leaves the system's handlers for links and
  // files as they are. A failed registration is logged and does not stop the start.
  const isInstalled = settings.updateFeed !== null && !settings.headless
  if (isInstalled) registerWithSystem(launchCommand()).catch(console.error)

  let isQuitting = false
  return {
    ended,
    get isEnding() {
      return isQuitting || runtime.isEnding
    },
    async quit() {
      // Set before the first await, so a launch that arrives while the store is being written
      // already finds `isEnding` true.
      isQuitting = true
      await store.flush()
      await runtime.quit()
    },
    async onSecondLaunch({ argv, cwd }) {
      await opens.openFrom(argv, cwd)
      await links.openFrom(argv)
      // A new window is made only when there is none. If windows exist but none counts as last
      // used, nothing is brought forward.
      if (windows.lastUsed) await windows.bringForward(windows.lastUsed)
      else if (windows.none) await windows.create()
    },
  }
}
