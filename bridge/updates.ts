/*
 * Types the update channels: the page asks for the state, a check or the installation, and can
 * subscribe to states as they are pushed.
 */
import type { Ask, Subscribe } from './call'

export interface UpdateState {
  phase: 'idle' | 'checking' | 'downloading' | 'ready' | 'error'
  /** Being downloaded, or ready to install. */
  version: string | null
  percent: number
  /** For people, in phase "error". */
  message: string | null
}

export interface UpdateCalls {
  'tovu:update-state': () => UpdateState
  'tovu:check-updates': () => void
  'tovu:install-update': () => void
}

/**
 * `tovu:update-state` is a call and a push alike, both carrying a whole `UpdateState`.
 */
export interface UpdatePushes {
  'tovu:update-state': UpdateState
  'tovu:update-ready': undefined
}

export interface UpdateMethods {
  onUpdateReady: Subscribe
  updateState: Ask<UpdateCalls['tovu:update-state']>
  onUpdateState: Subscribe<UpdateState>
  installUpdate: Ask<UpdateCalls['tovu:install-update']>
  checkForUpdates: Ask<UpdateCalls['tovu:check-updates']>
}
