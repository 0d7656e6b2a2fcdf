/*
 * Starts renders on this device or in the cloud and turns their outcome into the film's next
 * phase. Both ways can wait for a long time, so they look at the phase again after each wait
 * before they write to it. Cancelling works through that same phase: `films.fail` stops the film,
 * and the waiting code finds out through `isCancelled`. Pausing and cancelling act on the film on
 * show, while the render functions get their film as an argument.
 */
import type { Ref } from 'vue'
import type { RenderEvent } from '../../../bridge/localRender'
import { usesDeviceFootage } from '../../model/exportBlockers'
import { compileRenderPlan } from '../../render/plan/compileRenderPlan'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { Notify } from '../../workspace/editorToast'
import { CloudOrderError, orderCloudRender } from '../cloudRenders/orderCloudRender'
import type { FilmOrder } from './filmOrder'
import { hearRender } from './hearRender'
import { renderLocally } from './localExport'
import { isBeingMade, renderedOf, type FilmExport, type RenderState } from './renderState'
import type { Films } from './useFilms'
import type { RenderList } from './useRenderList'

interface Wiring {
  state: RenderState
  films: Films
  list: RenderList
  orgId: Readonly<Ref<string | null>>
  notify: Notify
}

/** Has films made, and stops, pauses and resumes them. */
export function useFilmMaking({ state, films, list, orgId, notify }: Wiring) {
  // There is no separate flag: a film counts as cancelled once its phase is no longer one of being
  // made.
  const isCancelled = (film: FilmExport) => !isBeingMade(film)

  const stageOf = (film: FilmExport) => (stage: string) => {
    if (film.phase.is === 'preparing') film.phase.stage = stage
  }

  // ---- On this device ----

  async function makeHere(film: FilmExport, order: FilmOrder): Promise<void> {
    const ended = await renderLocally(order, orgId.value ?? '', {
      renderId: film.renderId,
      isCancelled: () => isCancelled(film),
      onStage: stageOf(film),
      onEvent: event => onOwnEvent(film, event),
    })
    // `cancelRender` may have stopped the film during the wait, and going on would overwrite
    // 'stopped' with 'ready'.
    if (isCancelled(film)) return
    switch (ended.outcome) {
      case 'done':
        film.phase = { is: 'ready', video: renderedOf(ended.output) }
        notify(
          film === state.shown ? 'Rendered on this device' : `“${film.title}” was rendered on this device`,
        )
        break
      case 'cancelled':
        // An empty reason ends the film without a notice, as `films.fail` notifies only when there
        // is text.
        films.fail(film, '')
        break
      case 'unavailable':
        films.fail(film, 'This build cannot render on your device.', 'warning')
        break
      case 'refused':
        films.fail(film, `${cantRender(ended.reasons)}. Remove it to export.`, 'warning')
        break
      case 'failed': {
        // The sentence below brings its own full stop, so 'Disk full.' is cut to 'Disk full' and
        // does not end in two.
        const message = ended.message.replace(/\.$/, '')
        films.fail(film, `The local render failed: ${message}. Nothing was uploaded — you can try again.`)
      }
    }
    await list.refreshRenderJobs()
  }

  // For a cancelled film, an event with its id sends the cancel to the shell again and is not
  // passed on to `hearRender`. An event with another id is passed on.
  function onOwnEvent(film: FilmExport, event: RenderEvent): void {
    // It was cancelled while its plan was still on the way to the shell.
    if (event.id === film.renderId && isCancelled(film)) cancelHere(film)
    else hearRender(film, event)
  }

  const cancelHere = ({ renderId }: FilmExport) =>
    renderId && currentEditorShell()?.cancelLocalRender?.(renderId)

  // ---- In the cloud ----

  async function makeInCloud(film: FilmExport, order: FilmOrder, blockedReason: string): Promise<void> {
    try {
      // The refusals are thrown so that they take the same way to the user as a failed order,
      // through the catch below. A blocked reason comes before the missing sign-in.
      if (blockedReason || !orgId.value) throw new Error(blockedReason || 'Sign in to render in the cloud.')
      if (usesDeviceFootage(order.composition)) throw new Error(deviceFootageText(order))
      film.renderId = await orderCloudRender(orgId.value, order, {
        isCancelled: () => isCancelled(film),
        onStage: stageOf(film),
      })
    } catch (error) {
      const isOrder = error instanceof CloudOrderError
      return films.fail(film, isOrder ? orderText(error) : messageOf(error, 'Could not start the render'))
    }
    // A film that was cancelled while the order was on its way must not be put back to 'running'.
    if (!film.renderId || isCancelled(film)) return
    film.phase = { is: 'running', progress: 0, stage: 'Getting ready', pause: null }
    void list.refreshRenderJobs()
    // The film on show is followed to its end; another one is let go. The id and the 'running'
    // phase have to be set before `films.drop`, which then remembers `madeFrom` and `home` under
    // that id for when the row is opened again.
    if (film === state.shown) await list.followCloudJob(film)
    else films.drop(film) // the cloud lists it
  }

  // ---- While it runs ----

  const render = () => (state.shown?.phase.is === 'running' ? state.shown.phase : null)

  function pauseRender(): void {
    const running = render()
    if (!running) return
    currentEditorShell()?.pauseLocalRender?.()
    running.pause = { code: 'user', detail: '' }
  }

  const resumeRender = () => currentEditorShell()?.resumeLocalRender?.()

  /** Only the film on show ends; another one goes on. */
  function cancelRender(): void {
    const film = state.shown
    if (!film || !isBeingMade(film)) return
    // Read before `films.fail` sets the phase to 'stopped'; afterwards it would be false, and the
    // cloud job would not be called off.
    const hasBegun = film.phase.is === 'running'
    films.fail(film, '')
    if (film.where === 'local') cancelHere(film)
    if (hasBegun && film.where === 'cloud' && film.renderId && orgId.value) {
      // The list is asked for again once the cloud has answered the cancel, besides the refresh
      // below that does not wait for it.
      void VideoEditorApi.cancelRenderJob(orgId.value, film.renderId).then(list.refreshRenderJobs)
    }
    void list.refreshRenderJobs()
  }

  return { makeHere, makeInCloud, pauseRender, resumeRender, cancelRender }
}

const cantRender = (reasons: readonly string[]) =>
  `${reasons.join(' and ')} can't be rendered on this device yet`

/**
 * Openings that `orderText` puts before the error's message. With an empty opening the message
 * stands alone.
 */
const orderSentences: Record<CloudOrderError['step'], string> = {
  drawing: 'Could not draw the titles and shapes for this render — ',
  sending: 'Could not send the titles and shapes for this render — ',
  starting: '',
}
const orderText = ({ step, message }: CloudOrderError) => orderSentences[step] + message

function deviceFootageText({ composition }: FilmOrder): string {
  // Compiled just for its reasons; the plan itself is not used. For the reasons 'A' and 'B' the
  // text begins "A and B can't be rendered on this device yet".
  const { reasons } = compileRenderPlan(composition, { assumeAssets: true })
  if (reasons.length === 0) {
    return 'This project uses footage from this device, which cannot be rendered in the cloud.'
  }
  return `${cantRender(reasons)}, and footage from this device can't be sent to the cloud. Remove it, or add the media to your library first.`
}
