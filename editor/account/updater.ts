import { computed, readonly, ref } from 'vue'
import type { UpdateState } from '../../bridge/updates'
import { currentEditorShell } from '../services/editorShell'
import { openWebPage } from '../services/openWebPage'
import { downloadPage } from './webPages'

const phases = ['checking', 'downloading', 'ready', 'error'] as const
const state = ref<UpdateState>(normalizeUpdateState(null))
let isSubscribed = false

/** Whatever the shell sends, as a complete record. */
export function normalizeUpdateState(sent: unknown): UpdateState {
  const { phase, version, percent, message } = (sent ?? {}) as Partial<Record<keyof UpdateState, unknown>>
  return {
    phase: phases.find(known => known === phase) ?? 'idle',
    version: typeof version === 'string' ? version : null,
    percent: typeof percent === 'number' && Number.isFinite(percent) ? percent : 0,
    message: typeof message === 'string' ? message : null,
  }
}

/** Follows the shell's updater for the life of the page. */
export function subscribeUpdateState(): void {
  if (isSubscribed) return
  isSubscribed = true
  const shell = currentEditorShell()
  shell?.onUpdateState?.(sent => (state.value = normalizeUpdateState(sent)))
  shell
    ?.updateState?.()
    .then(sent => {
      if (state.value.phase === 'idle') state.value = normalizeUpdateState(sent) // a push since then is newer
    })
    .catch(() => undefined)
}

const label = computed(() => {
  const { phase, percent, version } = state.value
  if (phase === 'checking') return 'Checking for updates…'
  if (phase === 'downloading') return percent > 0 ? `Downloading… ${Math.round(percent)}%` : 'Downloading…'
  if (phase === 'ready') return version ? `Restart to install ${version}` : 'Restart to install'
  return phase === 'error' ? 'Update failed' : ''
})
const phaseIs = (...wanted: UpdateState['phase'][]) => computed(() => wanted.includes(state.value.phase))

const updater = {
  state: readonly(state),
  phase: computed(() => state.value.phase),
  percent: computed(() => state.value.percent),
  version: computed(() => state.value.version),
  message: computed(() => state.value.message),
  /** Only a restart is left. */
  ready: phaseIs('ready'),
  busy: phaseIs('checking', 'downloading'),
  failed: phaseIs('error'),
  /** One line for every phase; empty while there is nothing to tell. */
  label,
}
export type Updater = typeof updater

/** How far the application's own update is. */
export function useUpdater(): Updater {
  subscribeUpdateState()
  return updater
}

export async function installDownloadedUpdate(): Promise<void> {
  await currentEditorShell()
    ?.installUpdate?.()
    .catch(() => undefined) // told by the updater's own state
}

/** The shell checks, and downloads what it finds; null where it can't. */
export function startUpdateCheck(): Promise<void> | null {
  const shell = currentEditorShell()
  return shell?.capabilities.autoUpdate && shell.checkForUpdates ? shell.checkForUpdates() : null
}

export const downloadByHand = (address?: string | null) => openWebPage(address || downloadPage)
