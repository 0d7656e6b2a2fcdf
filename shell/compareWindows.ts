/*
 * Opens a window for each brief that passes the check, and hands the brief to that window's page
 * when it asks. The brief waits in a map under its window between the two calls, until it is taken
 * or the window is forgotten. A resolved file is announced to the other windows.
 */
import type { CompareBrief, WindowCalls } from '../bridge/windows'
import type { AppWindow } from '../platform/types'
import { fieldsOf, type Answers } from './calls'
import type { EditorWindows } from './editorWindows'

/** Windows that each show one side of a project whose copies differ. */
export class CompareWindows {
  readonly #windows: Pick<EditorWindows, 'create' | 'opened' | 'pushToOthers'>
  readonly #briefs = new Map<AppWindow, CompareBrief>()

  constructor(windows: Pick<EditorWindows, 'create' | 'opened' | 'pushToOthers'>) {
    this.#windows = windows
  }

  forget(window: AppWindow): void {
    this.#briefs.delete(window)
  }

  readonly answers: Answers<
    Pick<WindowCalls, 'tovu:open-compare' | 'tovu:take-compare' | 'tovu:compare-resolved'>
  > = {
    'tovu:open-compare': async (_from, brief) => {
      if (!isBrief(brief)) return false
      // Noted while the window still counts as opening, so `opened` can't settle before the brief
      // is there.
      await this.#windows.create(window => this.#briefs.set(window, brief))
      return true
    },
    'tovu:take-compare': async from => {
      await this.#windows.opened()
      const brief = this.#briefs.get(from) ?? null
      // A brief is given out once; a page that asks again gets null.
      this.#briefs.delete(from)
      return brief
    },
    'tovu:compare-resolved': (from, resolved) => {
      const { fileId } = fieldsOf(resolved)
      if (typeof fileId === 'string' && fileId) {
        this.#windows.pushToOthers(from, 'tovu:compare-resolved', { fileId })
      }
    },
  }
}

function isBrief(value: unknown): value is CompareBrief {
  const { fileId, side } = fieldsOf(value)
  return typeof fileId === 'string' && fileId !== '' && (side === 'local' || side === 'cloud')
}
