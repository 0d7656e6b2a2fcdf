/*
 * Keeps a single update state and tells every window of each change. Changes come from the
 * client's events, from a finished download and from failures, and all pass through `#change`,
 * which merges, logs and pushes. Pages ask through `answers` and new windows through
 * `checkForNewWindow`; both lead to `#check`. Without a client nothing is checked, logged or
 * pushed, and the state stays idle.
 */
import { appendFile, mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { UpdateCalls, UpdateState } from '../bridge/updates'
import type { Answers } from './calls'
import type { EditorWindows } from './editorWindows'

/** Checks for, downloads and installs new versions. It downloads what it finds by itself. */
export interface UpdateClient {
  on(listener: (event: UpdateEvent) => void): void
  /** Null when the check gave no result. */
  check(): Promise<{ version?: string; download?: Promise<string[]> } | null>
  /** Ends the application and starts the new version. */
  quitAndInstall(): Promise<void>
}

/**
 * A missing `version` becomes null in the state, and a missing `percent` becomes 0.
 */
export type UpdateEvent =
  | { type: 'checking' }
  | { type: 'available'; version?: string }
  | { type: 'progress'; percent?: number }
  | { type: 'downloaded'; version?: string }
  | { type: 'none' }
  | { type: 'error'; error: unknown }

/** Follows the update client, if this build has one, and tells every window how far it is. */
export class Updates {
  readonly #client: UpdateClient | null
  readonly #windows: Pick<EditorWindows, 'pushToAll'>
  readonly #logFile: string
  readonly #appVersion: string
  /**
   * Replaced as a whole on each change and not altered in place, so a state handed out earlier
   * stays as it was.
   */
  #state: UpdateState = { phase: 'idle', version: null, percent: 0, message: null }
  /**
   * The end of a chain of writes. Each line is appended after the one before, which keeps the log
   * in order.
   */
  #logging = Promise.resolve()

  constructor(
    client: UpdateClient | null,
    windows: Pick<EditorWindows, 'pushToAll'>,
    logFile: string,
    appVersion: string,
  ) {
    this.#client = client
    this.#windows = windows
    this.#logFile = logFile
    this.#appVersion = appVersion
    client?.on(event => this.#onEvent(event))
  }

  readonly answers: Answers<UpdateCalls> = {
    'tovu:update-state': () => this.#state,
    'tovu:check-updates': () => this.#orExplain('CHECK FAILED', () => this.#check()),
    'tovu:install-update': () => {
      if (!this.#client) return
      this.#log(`install requested (staged v${this.#state.version ?? '?'})`)
      return this.#orExplain('INSTALL FAILED', () => this.#client?.quitAndInstall())
    },
  }

  /** For every new window. */
  async checkForNewWindow(): Promise<void> {
    if (!this.#client) return
    this.#log(`setup start (v${this.#appVersion})`)
    // `#orExplain` has already shown the failure to the windows, so the rejection is dropped here.
    await this.#orExplain('SETUP FAILED', () => this.#check()).catch(() => {})
  }

  /** Settles when the log is written. */
  logged(): Promise<void> {
    return this.#logging
  }

  async #check() {
    if (!this.#client) return
    // A staged version is not looked for again. Pushing the state once more lets a window opened
    // since then learn of it.
    if (this.#state.phase === 'ready') {
      this.#log('check skipped — already staged, re-announcing')
      this.#windows.pushToAll('tovu:update-state', this.#state)
      return
    }
    this.#log(`check start (v${this.#appVersion})`)
    const found = await this.#client.check()
    // Not awaited, so whoever asked gets an answer when the check is done, not when the download
    // is.
    if (found?.download) void this.#follow(found.download, found.version)
  }

  /**
   * If the check named no version, the one in the state at this moment is used, such as that of an
   * earlier 'available' event.
   */
  async #follow(download: Promise<string[]>, version = this.#state.version) {
    await this.#orExplain('DOWNLOAD FAILED', async () => {
      const files = await download
      // An empty list of files leaves the state as it is.
      if (files.length > 0) this.#change({ phase: 'ready', version, percent: 100, message: null })
    }).catch(() => {})
  }

  #onEvent(event: UpdateEvent) {
    switch (event.type) {
      case 'checking':
        // Version and percent keep their former values here, while 'none' resets them.
        return this.#change({ phase: 'checking', message: null })
      case 'available':
        return this.#change({
          phase: 'downloading',
          version: event.version ?? null,
          percent: 0,
          message: null,
        })
      case 'progress':
        // Rounded and then capped: 41.6 gives 42 and 150 gives 100. The version stays, as this
        // event carries none.
        return this.#change({ phase: 'downloading', percent: Math.min(100, Math.round(event.percent ?? 0)) })
      case 'downloaded':
        return this.#change({ phase: 'ready', version: event.version ?? null, percent: 100, message: null })
      case 'none':
        return this.#change({ phase: 'idle', version: null, percent: 0, message: null })
      case 'error':
        return this.#explain('ERROR', event.error)
    }
  }

  /** A failure shows as a sentence for people and still reaches the caller. */
  async #orExplain(what: string, work: () => Promise<void> | undefined): Promise<void> {
    try {
      // Awaited inside the `try`, so a later rejection is caught as well as an immediate throw.
      await work()
    } catch (error) {
      this.#explain(what, error)
      throw error
    }
  }

  /**
   * The log gets the stack where there is one, the windows only the sentence. Version and percent
   * survive the error.
   */
  #explain(what: string, error: unknown) {
    this.#log(`${what} ${(error instanceof Error && error.stack) || String(error)}`)
    this.#change({ phase: 'error', message: friendlyUpdateError(error) })
  }

  /**
   * Fields left out keep their values: `{ phase: 'downloading', percent: 42 }` after an offer of
   * 2.5.0 still says 2.5.0.
   */
  #change(change: Partial<UpdateState>) {
    this.#state = { ...this.#state, ...change }
    const { phase, version, percent, message } = this.#state
    this.#log(`state=${phase} v=${version ?? '-'} pct=${percent}${message ? ` msg=${message}` : ''}`)
    this.#windows.pushToAll('tovu:update-state', this.#state)
    if (phase === 'ready') this.#windows.pushToAll('tovu:update-ready')
  }

  #log(text: string) {
    // The time is that of the call, not of the write, which may have to wait its turn.
    const line = `${new Date().toISOString()} ${text}\n`
    // The final `catch` keeps the chain usable: a failed write loses its own line, but later ones
    // are still tried and `logged` does not reject.
    this.#logging = this.#logging
      .then(() => mkdir(dirname(this.#logFile), { recursive: true }))
      .then(() => appendFile(this.#logFile, line))
      .catch(() => {})
  }
}

/**
 * The first match wins, so order counts: 'EACCES: sha512 mismatch' is explained as a failure to
 * write.
 */
const explanations: [pattern: RegExp, message: string][] = [
  [
    /net::|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|ECONNRESET/i,
    'Could not reach the update server. Check your connection and try again.',
  ],
  [/ENOSPC|no space/i, 'Not enough disk space to download the update.'],
  [
    /EACCES|EPERM|readonly|read-only|permission/i,
    'Tovu-Mallo could not write the update. If it is running from a read-only location, move it to Applications first.',
  ],
  [
    /sha512|checksum|signature/i,
    'The downloaded update failed its integrity check. Downloading it manually is safest.',
  ],
]

export function friendlyUpdateError(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error)
  const known = explanations.find(([pattern]) => pattern.test(text))
  // An unknown error shows the first line of its message. `||` is needed there, since an empty
  // message splits into one empty string, which `??` would let through.
  return known?.[1] ?? (text.split('\n')[0] || 'The update could not be completed.')
}
