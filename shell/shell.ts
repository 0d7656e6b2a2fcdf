import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { LocalRenderCalls } from '../bridge/localRender'
import type { ShellCalls } from '../bridge/shellCalls'
import { findOnPath } from '../platform/findBrowser'
import { openExternal } from '../platform/openOutside'
import { startRuntime } from '../platform/runtime'
import type { Launch } from '../platform/singleInstance'
import { appAnswers } from './appCalls'
import { textOr, type Answers } from './calls'
import { browserCapture, CaptureSources } from './captureSources'
import { CompareWindows } from './compareWindows'
import { DeepLinks } from './deepLinks'
import { displaySignature } from './displays'
import { EditorWindows } from './editorWindows'
import { fileAnswers } from './fileCalls'
import { ImagePreviews } from './imagePreviews'
import { KeyValueStore } from './keyValueStore'
import { startLocalCloud } from './localCloud'
import { LocalMedia } from './localMedia'
import { localMediaAnswers, servedMedia } from './mediaCalls'
import { MediaStash, stashAnswers } from './mediaStash'
import { ProjectOpens } from './projectOpens'
import { ProjectVault, vaultAnswers } from './projectVault'
import { registerRender } from './render/registerRender'
import { depsForRender, unavailable } from './rooms'
import { askWhereToSave } from './saveDialog'
import type { Settings } from './settings'
import { Updates } from './updates'

export interface Shell {
  /** A later launch was handed over to this one. */
  onSecondLaunch(launch: Launch): Promise<void>
  quit(): Promise<void>
  /** Settles when the last window is closed and everything is written; false when the browser died. */
  ended: Promise<boolean>
}

/** Starts the application and shows its first window. */
export async function startShell(settings: Settings, appDir: string, launch: Launch): Promise<Shell> {
  const { dataDir } = settings
  await mkdir(dataDir, { recursive: true, mode: 0o700 })
  const { version } = JSON.parse(readFileSync(join(appDir, 'package.json'), 'utf8')) as { version: string }
  const store = await KeyValueStore.open(join(dataDir, 'tovu-mallo-store.json'))
  const media = new LocalMedia(dataDir, store)
  const previews = new ImagePreviews(dataDir, () => settings.ffmpeg ?? findOnPath(['ffmpeg']))
  const vault = new ProjectVault(dataDir)
  const runtimeStart = startRuntime({
    profile: join(dataDir, 'browser'),
    headless: settings.headless,
    debugPort: settings.debugPort,
    flags: settings.browserFlags,
    name: 'tovu-mallo',
    pageFolder: join(appDir, 'dist/page'),
    media: id => servedMedia(media, previews, id),
  })
  const cloudStart =
    settings.apiBase === null ? startLocalCloud(join(appDir, 'dist/node/cloud.js'), dataDir) : null
  const [runtime, cloud] = await Promise.all([runtimeStart, cloudStart])
  if (cloud?.firstSession && !store.get('tovu-mallo-session'))
    store.set('tovu-mallo-session', cloud.firstSession)

  const windows: EditorWindows = new EditorWindows(runtime, store, () => void updates.checkForNewWindow())
  const updates = new Updates(null, windows, join(dataDir, 'logs/updater.log'), version)
  const opens = new ProjectOpens(windows)
  const links = new DeepLinks(windows)
  const compare = new CompareWindows(windows)
  runtime.on('closed', window => {
    for (const list of [opens, links, compare]) list.forget(window)
  })

  const answers: Answers<Omit<ShellCalls, keyof LocalRenderCalls>> = {
    ...appAnswers(settings, settings.apiBase ?? cloud?.apiBase ?? '', version, store, windows, runtime),
    ...windows.answers,
    ...opens.answers,
    ...links.answers,
    ...compare.answers,
    'tovu:open-external': (_from, url) => openExternal(textOr(url, '')),
    ...localMediaAnswers(media, runtime, settings.pickFiles),
    ...new CaptureSources(browserCapture).answers,
    ...fileAnswers(media, askWhereToSave, windows.push),
    ...stashAnswers(new MediaStash(media)),
    ...vaultAnswers(vault),
    ...updates.answers,
    ...unavailable,
  }
  for (const [channel, answer] of Object.entries(answers)) {
    if (channel === 'tovu:stash-media') runtime.handleStreamed(channel, answer)
    else runtime.handle(channel, answer)
  }
  const renderer = registerRender(depsForRender(runtime, media, settings, appDir))
  void renderer.sweepOldRenders()

  runtime.setStartValue('tovu:display-signature', displaySignature(await runtime.displays()))
  runtime.on('displaysChanged', displays => {
    const signature = displaySignature(displays)
    runtime.setStartValue('tovu:display-signature', signature)
    windows.pushToAll('tovu:displays-changed', signature)
  })

  const ended = new Promise<boolean>(done => {
    runtime.on('ended', async reason => {
      renderer.abandonForQuit()
      await vault.settled()
      if (reason !== 'died') await vault.clearMarkers()
      await store.flush()
      await cloud?.stop()
      done(reason !== 'died')
    })
  })

  // Files named at the start wait for the first window's page.
  await opens.openFrom(launch.argv, launch.cwd)
  await windows.create()
  opens.started = true
  links.started = true

  return {
    ended,
    async quit() {
      await store.flush()
      await runtime.quit()
    },
    async onSecondLaunch({ argv, cwd }) {
      await opens.openFrom(argv, cwd)
      await links.openFrom(argv)
      if (windows.lastUsed) await windows.bringForward(windows.lastUsed)
      else if (windows.none) await windows.create()
    },
  }
}
