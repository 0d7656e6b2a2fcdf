/*
 * Keeps one list of renders from two sources, the cloud and the shell, and combines it with the
 * films of this window. `refreshRenderJobs` asks both, merges the answers into `listed` and sets
 * the timer for its own next run; other steps call it early when something has changed. Opening a
 * row shows its film, or makes a new one and follows the render until there is a video or an end.
 * Delivery and dismissal both lead to `acknowledge`, which tells the side that holds the render
 * and takes the row out.
 */
import { computed, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import type { RenderAcknowledgement } from '../../../bridge/localRender'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { useMissingServices } from '../../services/missingServices'
import type { EditorSession } from '../../services/project/useEditorSession'
import type { RenderJob } from '../../services/videoEditorRecords'
import type { Notify } from '../../workspace/editorToast'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { followCloudRender, type FinishedJob } from '../cloudRenders/followCloudRender'
import { renderedInCloud } from '../cloudRenders/renderedInCloud'
import { hearRender } from './hearRender'
import {
  createFilm,
  releaseVideo,
  renderedOf,
  videoOf,
  type FilmExport,
  type RenderState,
} from './renderState'
import {
  clampRowIndex,
  cloudJobQueueRows,
  localJobQueueRows,
  mergeRenderRows,
  renderListPollDelay,
  withFilms,
  type RenderQueueRow,
} from './renderRows'
import type { Films } from './useFilms'

interface Wiring {
  state: RenderState
  films: Films
  orgId: Readonly<Ref<string | null>>
  session: EditorSession
  notify: Notify
}

export type RenderList = ReturnType<typeof useRenderList>

/** The renders that outlive the dialog, and the way back to them. */
export function useRenderList({ state, films, orgId, session, notify }: Wiring) {
  const missing = useMissingServices()
  /** As the cloud and the shell tell. */
  const listed = shallowRef<RenderQueueRow[]>([])
  const renderRows = computed(() => withFilms(listed.value, state.films))
  const chosenRow = ref(0)
  // The index is stored as it was set and clamped on reading, because the list can shrink between
  // two polls. The -1 that `selectShown` sets when it finds no row goes through the same clamp.
  const selectedRow = computed({
    get: () => clampRowIndex(chosenRow.value, renderRows.value.length),
    set: index => (chosenRow.value = index),
  })
  const selected = computed(() => renderRows.value[selectedRow.value])
  let timer: ReturnType<typeof setTimeout> | undefined
  // Clearing the timer is not enough when the scope ends: a refresh that is still waiting for its
  // answers would set a new one.
  let isOver = false

  const askStatus = async () =>
    (await currentEditorShell()
      ?.localRenderStatus?.()
      .catch(() => null)) ?? null

  async function askCloud(): Promise<RenderJob[]> {
    // Without an organisation, or when the endpoint is known to be missing, no request is made and
    // the cloud counts as having no jobs.
    if (!orgId.value || missing.value['POST /video-editor/render-jobs']) return []
    const { data } = await VideoEditorApi.listRenderJobs(orgId.value, true)
    return Array.isArray(data) ? data : []
  }

  async function refreshRenderJobs(): Promise<void> {
    // This run takes the place of the one that was planned, whoever called it.
    clearTimeout(timer)
    const [inCloud, here] = await Promise.all([askCloud(), askStatus()])
    if (isOver) return
    const rows = mergeRenderRows(listed.value, cloudJobQueueRows(inCloud), 'cloud')
    // Built on the rows that already hold the cloud's answer and assigned once, so the list is
    // never seen with just one side renewed.
    listed.value = mergeRenderRows(rows, localJobQueueRows(here), 'local')
    // Another refresh may have set its timer while this one waited. Without clearing it again, two
    // chains of polling would go on side by side.
    clearTimeout(timer)
    timer = setTimeout(() => void refreshRenderJobs(), renderListPollDelay(renderRows.value))
  }
  // Makes the first request at setup and asks again, without waiting for the timer, when the
  // organisation changes.
  watch(orgId, () => void refreshRenderJobs(), { immediate: true })
  onScopeDispose(() => {
    isOver = true
    clearTimeout(timer)
  })

  // ---- Showing another render ----

  async function showRow(row: RenderQueueRow): Promise<void> {
    if (row.film) return films.show(row.film)
    const { id, kind, name, startedAt, progress, stage } = row
    // Begins as 'running' even when the render is finished, because `takeCloudVideo` gives its
    // video only to a film in that phase.
    const film = createFilm({
      renderId: id,
      where: kind,
      title: name,
      startedAt: startedAt || Date.now(),
      phase: { is: 'running', progress, stage, pause: row.paused ? { code: 'user', detail: '' } : null },
      ...films.originOf(id),
    })
    films.show(film)
    if (row.kind === 'cloud') {
      // A file id means that the cloud has the finished video, which is fetched before going on.
      // Otherwise the job is followed without waiting, so the dialog does not open only at its
      // end.
      const { orgFileId } = row.result ?? {}
      if (orgFileId) await takeCloudVideo(film, { ...row.result, orgFileId })
      else void followCloudJob(film)
    } else if (row.result) {
      film.phase = { is: 'ready', video: renderedOf(row.result) }
    } else {
      void followLocalRender(film)
    }
  }

  /** A film that is off show by then stays in the list. */
  async function takeCloudVideo(
    film: FilmExport,
    job: Pick<FinishedJob, 'orgFileId' | 'streamPath' | 'variants'>,
  ): Promise<void> {
    if (!orgId.value) return
    const video = await renderedInCloud(orgId.value, job)
    // The film may have been dropped or stopped during the fetch. No film would hold the video
    // then, so it is released here.
    if (films.isKept(film) && film.phase.is === 'running') film.phase = { is: 'ready', video }
    else releaseVideo(video)
  }

  async function followCloudJob(film: FilmExport): Promise<void> {
    const { renderId } = film
    if (!orgId.value || !renderId) return
    const ended = await followCloudRender(orgId.value, renderId, {
      // Following ends with the scope, when the film is let go, or when its phase is no longer
      // 'running', as after a cancel.
      isWanted: () => !isOver && films.isKept(film) && film.phase.is === 'running',
      onProgress(percent, stage) {
        if (film.phase.is !== 'running') return
        // Progress does not go back: at 40, a report of 35 leaves 40, and one of 55 raises it.
        film.phase.progress = Math.max(film.phase.progress, percent)
        if (stage) film.phase.stage = stage
      },
    })
    if (ended.end === 'done') await takeCloudVideo(film, ended.job)
    if (ended.end === 'failed') films.fail(film, ended.message ?? 'The render failed')
    if (ended.end === 'lost') films.fail(film, 'Lost contact with the render — reload to pick it up again')
    if (ended.end === 'cancelled') films.fail(film, '')
    // Reached after each of these endings, so the list learns of the change before its next poll.
    await refreshRenderJobs()
  }

  async function followLocalRender(film: FilmExport): Promise<void> {
    const { attachLocalRender } = currentEditorShell() ?? {}
    if (!attachLocalRender) return
    try {
      const output = await attachLocalRender(event => hearRender(film, event), film.renderId ?? undefined)
      // Cancelled while the shell was still rendering; the phase it has now stays.
      if (film.phase.is !== 'running') return
      // Without an output, or when the shell reports itself idle, there is no video to show, and
      // the film ends without a notice.
      if (!output || output.idle) return films.fail(film, '')
      film.phase = { is: 'ready', video: renderedOf(output) }
      notify('Rendered on this device')
    } catch (error) {
      films.fail(film, messageOf(error, 'The render failed'))
    } finally {
      await refreshRenderJobs()
    }
  }

  /** The list begins with the film that the dialog has just shown. */
  function selectShown(): void {
    selectedRow.value = renderRows.value.findIndex(({ film }) => film && film === state.shown)
  }

  /** Brings the selected render back into the dialog; without one, the way back leads to the editor. */
  async function restoreRender(): Promise<void> {
    session.minimized.value = false
    const row = selected.value
    if (!row) return
    // Awaited before the dialog opens, so a finished cloud render has been fetched by then.
    await showRow(row)
    state.exportDialogOpen = true
  }

  // ---- Being done with one ----

  async function acknowledge(
    { id, kind }: Pick<RenderQueueRow, 'id' | 'kind'>,
    what: RenderAcknowledgement,
  ): Promise<void> {
    // A failing call to the shell is swallowed, so that the row is taken out below all the same.
    if (kind === 'local') {
      await currentEditorShell()
        ?.acknowledgeLocalRender?.(id, what)
        .catch(() => undefined)
    } else if (orgId.value) {
      await VideoEditorApi.acknowledgeRenderJob(orgId.value, id)
    }
    // Done here so that the row is gone at once and not just after the next poll.
    listed.value = listed.value.filter(row => row.id !== id)
  }

  /** The user has the video where they wanted it: nothing reminds them of it any more. */
  async function noteDelivered(film: FilmExport): Promise<void> {
    const video = videoOf(film)
    if (!video) return
    // Set before the wait below. From here on a finished film is no longer kept when another one
    // takes its place on show.
    video.isDelivered = true
    const { renderId: id, where: kind } = film
    if (!id) return
    // Kept for `films.drop`, which later uses this id to tell the shell that the video is
    // dismissed as well. The 'saved' sent here does not yet mean that.
    if (kind === 'local') video.savedRenderId = id
    await acknowledge({ id, kind }, 'saved')
  }

  /** Takes a finished render out of the list; the screen behind the list stays as it is. */
  async function dismissRenderJob(row: RenderQueueRow): Promise<void> {
    // Has to come before `films.drop`, which sets `state.shown` to null; the comparison would then
    // fail and the dialog would stay open without its film.
    if (row.film && row.film === state.shown) state.exportDialogOpen = false
    if (row.film) films.drop(row.film)
    await acknowledge(row, 'dismissed')
  }

  return {
    renderRows,
    selectedRow,
    selected,
    selectShown,
    refreshRenderJobs,
    followCloudJob,
    restoreRender,
    noteDelivered,
    dismissRenderJob,
  }
}
