/*
 * Asks the shell once, at setup, for renders that were left unfinished and holds the answer as an
 * offer. Accepting it makes a film for each of them, lets the shell finish the render and sends
 * the video to the local destinations. Discarding it clears the offer and tells the shell. A film
 * that is cancelled on the way is left as it is.
 */
import { shallowRef } from 'vue'
import type { PendingRender } from '../../../bridge/localRender'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import type { Notify } from '../../workspace/editorToast'
import { initialDestinations } from './exportDestinations'
import { deliveryOutcome, type ExportResult } from './exportResult'
import { hearRender } from './hearRender'
import { createFilm, isBeingMade, renderedOf, type FilmExport } from './renderState'
import type { useFilmDelivery } from './useFilmDelivery'
import type { Films } from './useFilms'
import type { RenderList } from './useRenderList'

interface Wiring {
  films: Films
  list: RenderList
  delivery: ReturnType<typeof useFilmDelivery>
  notify: Notify
}

/**
 * A pending render brings an id, a name and a percentage but no destinations, so these defaults
 * are used for each of them.
 */
const toThisComputer = initialDestinations({ target: 'local' })

/** The offer to finish what the last run of the application left unfinished. */
export function useInterruptedExport({ films, list, delivery, notify }: Wiring) {
  const pendingRender = shallowRef<PendingRender | null>(null)

  async function loadPendingRender(): Promise<void> {
    // No shell, a shell without this call and a failed call all come out as no offer.
    const pending = await currentEditorShell()
      ?.pendingLocalRender?.()
      .catch(() => null)
    pendingRender.value = pending ?? null
  }
  void loadPendingRender()

  function discardPendingRender(): void {
    pendingRender.value = null
    currentEditorShell()
      ?.discardPendingLocalRender?.()
      .catch(() => undefined)
  }

  async function resumeInterruptedExport(): Promise<void> {
    const pending = pendingRender.value
    if (!pending) return
    // Cleared before the first wait, so a second call finds nothing and cannot resume the same
    // renders twice.
    pendingRender.value = null
    // The others travel inside the first one: with two in `others`, `finish` runs three times side
    // by side. Each run shows its film, so the last one ends up on show and the ones before it
    // stay in the list while they are being made.
    await Promise.all([pending, ...(pending.others ?? [])].map(finish))
  }

  async function finish({ id, outputName, percent }: PendingRender): Promise<void> {
    const film = createFilm({
      renderId: id,
      where: 'local',
      title: outputName || 'export',
      phase: { is: 'running', progress: percent, stage: 'Resuming your export', pause: null },
    })
    films.show(film)
    try {
      const output = await currentEditorShell()?.resumePendingLocalRender?.(
        event => hearRender(film, event),
        id,
      )
      // Stopped while the shell was still working; 'ready' must not overwrite that.
      if (!isBeingMade(film)) return
      if (!output) return films.fail(film, '')
      film.phase = { is: 'ready', video: renderedOf(output) }
      await saveResumed(film)
    } catch (error) {
      films.fail(film, `Could not finish the interrupted export: ${messageOf(error, 'unknown')}`)
    } finally {
      // Also runs after a failure or a cancel, so the list does not keep showing the render as it
      // was before.
      await list.refreshRenderJobs()
    }
  }

  /** With its further versions; what was not saved waits in the list. */
  async function saveResumed(film: FilmExport): Promise<void> {
    const results = await delivery.send(film, toThisComputer)
    const outcome = deliveryOutcome(results)
    if (outcome === 'all') return notify('Your export finished and was saved')
    // No warning when each line is marked as cancelled. An empty list passes this test too.
    if (results.every(wasCancelled)) return
    const isPartly = outcome === 'partly'
    notify(
      isPartly
        ? 'The export finished, but not all of it was saved'
        : 'The export finished, but saving it failed',
      'warning',
    )
  }

  return { pendingRender, discardPendingRender, resumeInterruptedExport }
}

/**
 * The mark may be absent, and only a plain true counts.
 */
const wasCancelled = ({ isCancelled }: ExportResult) => isCancelled === true
