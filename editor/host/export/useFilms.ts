import { onScopeDispose } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import type { Notify, ToastTone } from '../../workspace/editorToast'
import { isBeingMade, releaseVideo, videoOf, type FilmExport, type RenderState } from './renderState'

export type Films = ReturnType<typeof useFilms>

/** Which film is on show, and which ones this window has to keep besides. */
export function useFilms(state: RenderState, notify: Notify) {
  /** What is known of cloud renders that are off show: the cloud itself only has their names. */
  const origins = new Map<string, Pick<FilmExport, 'madeFrom' | 'home'>>()

  const isKept = (film: FilmExport) => state.films.includes(film)

  /** Takes the place of the film on show. That one goes on, and stays in the list as long as it is of use. */
  function show(film: FilmExport | null): void {
    const before = state.shown
    if (film && !isKept(film)) state.films.push(film)
    state.shown = film
    if (before && before !== film && !isOfUse(before)) drop(before)
  }

  /** Cloud renders are listed by the cloud; what this device makes would be lost. */
  function isOfUse(film: FilmExport): boolean {
    if (film.where === 'cloud' && film.renderId) return false
    return isBeingMade(film) || videoOf(film)?.isDelivered === false
  }

  /** The one place that lets go of a video. */
  function drop(film: FilmExport): void {
    const { renderId, madeFrom, home } = film
    if (state.shown === film) state.shown = null
    state.films = state.films.filter(other => other !== film)
    if (renderId && isBeingMade(film)) origins.set(renderId, { madeFrom, home })
    const video = videoOf(film)
    releaseVideo(video)
    // A saved video can be looked at and saved again until now.
    if (video?.savedRenderId) {
      currentEditorShell()
        ?.acknowledgeLocalRender?.(video.savedRenderId, 'dismissed')
        .catch(() => undefined)
    }
  }
  onScopeDispose(() => state.films.forEach(film => releaseVideo(videoOf(film))))

  /** The dialog tells it, also to a user who comes back to it later; who doesn't see it gets a notice. */
  function fail(film: FilmExport, why: string, tone: ToastTone = 'error'): void {
    if (film.phase.is === 'stopped') return
    film.phase = { is: 'stopped', why }
    const isSeen = state.exportDialogOpen && state.shown === film
    if (why && !isSeen) notify(why, tone)
    if (state.shown !== film) drop(film)
  }

  return { show, drop, fail, isKept, originOf: (renderId: string) => origins.get(renderId) }
}
