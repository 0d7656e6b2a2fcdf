import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import type { WindowCalls } from '../bridge/windows'
import type { AppWindow } from '../platform/types'
import { fieldsOf, textOr, type Answers } from './calls'
import type { EditorWindows } from './editorWindows'

const projectFile = /\.(tmvx|tvpx)$/i

export type OpenWindows = Pick<
  EditorWindows,
  'none' | 'lastUsed' | 'create' | 'opened' | 'push' | 'bringForward' | 'drawAttentionTo'
>

/** Project files on their way from the system, a command line or another window to the window that opens them. */
export class ProjectOpens {
  readonly #windows: OpenWindows
  #pending: string[] = []
  /** Windows whose page takes project files, in the order they first said so. */
  readonly #ready = new Set<AppWindow>()
  readonly #projects = new Map<AppWindow, string>()
  /** Made for a project of its own: until its page is ready, every file waits for it. */
  #awaited: AppWindow | null = null
  /** Copies made here, removed once delivered. */
  readonly #copies = new Set<string>()
  /** False until the first window exists, which takes what arrived during start-up. */
  started = false

  constructor(windows: OpenWindows) {
    this.#windows = windows
  }

  /**
   * Opens the project files among a launch's arguments; relative names count from the folder it was made in. A launch
   * that brings a link opens none: web pages write links, and one that passes for a path, or for several words, would
   * choose among the files of this computer.
   */
  async openFrom(argv: readonly string[], folder: string): Promise<void> {
    if (argv.some(argument => /^tovumallo:/i.test(argument))) return
    for (const argument of argv.slice(1)) {
      if (projectFile.test(argument)) await this.open(resolve(folder, argument))
    }
  }

  async open(path: string): Promise<void> {
    if (!projectFile.test(path) || !existsSync(path)) return
    const shown = this.#windowShowing(nameOfProject(path))
    if (shown) return this.#windows.drawAttentionTo(shown)
    this.#pending.push(path)
    await this.#deliver()
  }

  /** Its page is gone. One that crashed is loaded again, and still gets what its window was made for. */
  forget(window: AppWindow): void {
    this.#ready.delete(window)
    this.#projects.delete(window)
    if (this.#awaited === window && window.closed) this.#awaited = null
  }

  readonly answers: Answers<
    Pick<
      WindowCalls,
      'tovu:open-project-ready' | 'tovu:open-in-new-window' | 'tovu:claim-project' | 'tovu:set-open-project'
    >
  > = {
    'tovu:open-project-ready': async from => {
      await this.#windows.opened()
      if (from.closed) return
      this.#ready.add(from)
      await this.#deliver()
    },

    'tovu:open-in-new-window': async (_from, file) => {
      const { name, data } = fieldsOf(file)
      if (!(data instanceof Uint8Array)) throw new TypeError('A project file needs its bytes.')
      const safeName = textOr(name, '').replace(/[^\w.-]+/g, '_')
      const copy = join(await mkdtemp(join(tmpdir(), 'tovu-open-')), safeName || 'project.tmvx')
      await writeFile(copy, data, { mode: 0o600 })
      this.#copies.add(copy)
      await this.#windows.create(window => {
        this.#pending.push(copy)
        this.#awaited = window
      })
      return { ok: true }
    },

    'tovu:claim-project': async (from, name) => {
      const shown = this.#windowShowing(comparable(textOr(name, '')), from)
      if (shown) await this.#windows.drawAttentionTo(shown)
      return !shown
    },

    'tovu:set-open-project': (from, name) => {
      const project = comparable(textOr(name, ''))
      if (project) this.#projects.set(from, project)
      else this.#projects.delete(from)
    },
  }

  #windowShowing(project: string, except?: AppWindow): AppWindow | undefined {
    if (!project) return undefined
    const shown = [...this.#projects].find(([window, name]) => window !== except && name === project)
    return shown?.[0]
  }

  #target(): AppWindow | undefined {
    if (this.#awaited) {
      if (!this.#ready.has(this.#awaited)) return undefined
      const awaited = this.#awaited
      this.#awaited = null
      return awaited
    }
    return lastUsedOf(this.#ready, this.#windows.lastUsed)
  }

  async #deliver(): Promise<void> {
    if (this.#pending.length === 0) return
    const target = this.#target()
    if (!target) {
      if (this.started && this.#windows.none) await this.#windows.create()
      return
    }
    const paths = this.#pending
    this.#pending = []
    for (const path of paths) {
      const data = await readFile(path).catch(() => null)
      if (data) this.#windows.push(target, 'tovu:open-project-file', { name: basename(path), data })
      if (this.#copies.delete(path)) await rm(dirname(path), { recursive: true, force: true })
    }
    await this.#windows.bringForward(target)
  }
}

/** The window used last if it is among them, else the one that joined last. */
export function lastUsedOf(
  windows: ReadonlySet<AppWindow>,
  lastUsed: AppWindow | undefined,
): AppWindow | undefined {
  return lastUsed && windows.has(lastUsed) ? lastUsed : [...windows].at(-1)
}

const comparable = (name: string) => name.trim().toLowerCase()
const nameOfProject = (path: string) => comparable(basename(path).replace(projectFile, ''))
