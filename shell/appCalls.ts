/*
 * Answers a window's questions about the application and its device, and lets windows read and
 * write a shared store. Keys that belong to the shell are hidden from reading and refused for
 * writing by the same test, so both sides have to keep using it. A write is stored first and then
 * told to the other windows.
 */
import { statfs } from 'node:fs/promises'
import { cpus, freemem, totalmem } from 'node:os'
import type { AppCalls } from '../bridge/app'
import type { Runtime } from '../platform/types'
import { textOr, type Answers } from './calls'
import { displaySignature } from './displays'
import { boundsKey, type EditorWindows } from './editorWindows'
import type { KeyValueStore } from './keyValueStore'
import { grantsKey, pickedFoldersKey, setAsidePrefix } from './localMedia'
import type { Settings } from './settings'

/** They say where things lie on this device, which pages neither learn nor decide. */
const isOwnKey = (key: string) =>
  [grantsKey, pickedFoldersKey, boundsKey].includes(key) || key.startsWith(setAsidePrefix)

export function appAnswers(
  settings: Settings,
  apiBase: string | Promise<string>,
  version: string,
  store: KeyValueStore,
  windows: Pick<EditorWindows, 'pushToOthers'>,
  runtime: Pick<Runtime, 'displays'>,
): Answers<AppCalls> {
  return {
    'tovu:api-base': () => apiBase,
    'tovu:app-info': () => ({
      version,
      platform: process.platform,
      packaged: settings.updateFeed !== null,
      envFile: settings.envFile,
    }),
    'tovu:system-resources': () => ({
      totalMemBytes: totalmem(),
      freeMemBytes: freemem(),
      cpuCount: cpus().length,
    }),
    'tovu:disk-space': async () => {
      // A failed look at the volume answers null instead of throwing. Free space counts the blocks
      // open to ordinary users: 1,000,000 blocks of 4096 bytes are 4,096,000,000 bytes.
      const volume = await statfs(settings.dataDir).catch(() => null)
      return volume && { free: volume.bavail * volume.bsize, total: volume.blocks * volume.bsize }
    },
    'tovu:store-read': () => Object.fromEntries(store.entries().filter(([key]) => !isOwnKey(key))),
    'tovu:store-write': (from, name, content) => {
      // A name that is not text becomes an empty key and is ignored without an error, whereas
      // content that is not text is stored as an empty string.
      const key = textOr(name, '')
      const value = textOr(content, '')
      if (key === '' || isOwnKey(key)) return
      store.set(key, value)
      windows.pushToOthers(from, 'tovu:store-changed', { key, value })
    },
    'tovu:display-signature': async () => displaySignature(await runtime.displays()),
  }
}
