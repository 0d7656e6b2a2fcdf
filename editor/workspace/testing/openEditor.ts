/*
 * Builds an editor for tests from the real store, playback clock and media shelf, without mounting
 * a component. `editorWith`, `installShell` and `fakeTimers` register their own cleanup, so they
 * must be called while a test runs. Composables under test go through `run`, which ties their
 * watchers and dispose hooks to a scope that stops when the test ends.
 */
import { computed, effectScope, nextTick, reactive } from 'vue'
import { onTestFinished, vi } from 'vitest'
import { createPlaybackClock } from '../../model/playbackClock'
import { createCompositionStore } from '../../model/store'
import type { MediaItem } from '../../model/types'
import { installEditorShell, type EditorShell } from '../../services/editorShell'
import type { EditorContext } from '../editorContext'
import type { EditorProps } from '../editorContract'
import { createMediaShelf } from '../mediaShelf'

/** An editor without its panels. `events` and `toasts` tell what it said. */
export function editorWith(given: EditorProps = {}) {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const events: [name: string, ...payload: unknown[]][] = []
  const toasts: string[] = []
  // Reactive, so that a test can set a prop later, such as `modelValue = false`, and the watchers
  // respond.
  const props = reactive({ modelValue: true, ...given }) as EditorProps
  const comp = createCompositionStore()
  comp.init([])
  const editor: EditorContext = {
    comp,
    playback: scope.run(() =>
      createPlaybackClock(computed(() => comp.durationMs)),
    ) as EditorContext['playback'],
    shelf: createMediaShelf(comp),
    props,
    showToast: text => void toasts.push(text),
    emit: (name, ...payload) => void events.push([name, ...payload]),
  }
  return { editor, comp, props, events, toasts, run: <T>(setUp: () => T) => scope.run(setUp) as T }
}

export const video = (id: string, durationMs = 3000): MediaItem => ({
  orgFileId: id,
  srcUrl: `https://cloud.test/${id}`,
  mimeType: 'video/mp4',
  durationMs,
  label: id,
})

export function installShell(shell: Partial<EditorShell>): void {
  installEditorShell({ platform: 'desktop', capabilities: {}, connection: { apiBase: '' }, ...shell })
  onTestFinished(() => installEditorShell(null))
}

/** Lets promises and reactions settle. */
export async function settle(): Promise<void> {
  // Twenty turns let chains of promises and watchers run on from one another. No timer is
  // involved, so this works under fake timers too.
  for (let turn = 0; turn < 20; turn++) await nextTick()
}

export const fakeTimers = () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
}
