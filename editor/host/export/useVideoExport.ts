import { computed, watch } from 'vue'
import { useFileReveal } from '../../files/listing/useFileReveal'
import { clipEndMs } from '../../model/media'
import type { RenderPayload } from '../../model/store/payloadTypes'
import { currentEditorShell } from '../../services/editorShell'
import { useMissingServices } from '../../services/missingServices'
import { onSessionRenewed } from '../../services/project/onSessionRenewed'
import { useEditorSession, type EditorSession } from '../../services/project/useEditorSession'
import { useActiveOrg } from '../../services/sharedState'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { EditorHandle } from '../../workspace/editorContract'
import type { Notify } from '../../workspace/editorToast'
import { captureCoverFrame } from './coverFrame'
import type { ExportDestinations } from './exportDestinations'
import { makePoster } from './exportPoster'
import type { ExportResult } from './exportResult'
import type { ExportChoices, ExportSettings } from './exportSettings'
import { orderFrom } from './filmOrder'
import { newRenderId } from './localExport'
import { filmSource, standingOf, type FilmStanding } from './filmSource'
import { createFilm, createRenderState, homeOf, isBeingMade, videoOf } from './renderState'
import { cloudBlockedReason, type RenderTarget } from './renderTarget'
import { useFilmDelivery } from './useFilmDelivery'
import { useFilmMaking } from './useFilmMaking'
import { useFilms } from './useFilms'
import { useInterruptedExport } from './useInterruptedExport'
import { useRenderList } from './useRenderList'

interface ExportHost {
  /** The mounted editor, open or not. */
  editor: () => Pick<EditorHandle, 'comp' | 'playback'> | null | undefined
  notify: Notify
}

export type VideoExport = ReturnType<typeof useVideoExport>

const MINIMIZE_AFTER_MS = 60_000

/**
 * The exports of one window, from the editor's request to the file in its place. `ExportScreens` shows them; the
 * host calls `beginExport` for the editor's `export` event and `editorClosed` when a project closes.
 */
export function useVideoExport({ editor, notify }: ExportHost) {
  const session = useEditorSession()
  const { orgId } = useActiveOrg()
  const missing = useMissingServices()
  const state = createRenderState()
  const films = useFilms(state, notify)
  const list = useRenderList({ state, films, orgId, session, notify })
  const making = useFilmMaking({ state, films, list, orgId, notify })
  const delivery = useFilmDelivery({ orgId, session, notify, list })
  const interrupted = useInterruptedExport({ films, list, delivery, notify })

  const title = computed(() => exportTitle(session))
  const defaultFileName = computed(() => state.shown?.title || title.value || 'video')
  const durationMs = computed(() => Math.max(0, ...(state.heldPayload?.clips ?? []).map(clipEndMs)))

  // ---- The project on screen, and the films that were made from it ----

  function sourceNow() {
    const composition = editor()?.comp.composition
    return composition ? filmSource(session.project.value, composition) : null
  }

  /** How the film on show stands to the open project; null where there is nothing to compare. */
  const standing = computed<FilmStanding | null>(() => {
    if (!state.exportDialogOpen || !state.shown || !session.open.value) return null
    const now = sourceNow()
    return now && standingOf(state.shown.madeFrom, now)
  })

  watch(
    () => state.exportDialogOpen,
    isOpen => isOpen && editor()?.playback.pause(),
  )

  // ---- Beginning ----

  /** The editor asked for an export of what it shows. What was made from the same is offered again. */
  function beginExport(payload: RenderPayload): void {
    state.heldPayload = payload
    const now = sourceNow()
    const isSame = (film: typeof state.shown) =>
      film !== null &&
      film.phase.is !== 'stopped' &&
      now !== null &&
      standingOf(film.madeFrom, now) === 'current'
    const known = isSame(state.shown) ? state.shown : state.films.find(isSame)
    if (known) films.show(known)
    else if (state.shown && !isBeingMade(state.shown)) films.show(null)
    if (known?.phase.is === 'sent') known.phase = { is: 'ready', video: known.phase.video }
    openDialog(payload)
  }

  /** Whatever is on show goes on by itself, and the dialog begins with the open project. */
  function beginAnew(): void {
    films.show(null)
    const payload = editor()?.comp.exportPayload()
    if (!payload) return
    state.heldPayload = payload
    openDialog(payload)
  }

  function openDialog(payload: RenderPayload): void {
    state.exportDialogOpen = true
    void showPoster(payload)
    loadMissingDestinations()
  }

  function loadMissingDestinations(): void {
    if (session.mode.value !== 'variant' && state.accounts.length === 0) void loadSocialDestinations()
  }
  onSessionRenewed(() => state.exportDialogOpen && loadMissingDestinations())

  async function loadSocialDestinations(): Promise<void> {
    if (!orgId.value) return
    const { data } = await VideoEditorApi.listDestinations(orgId.value)
    if (Array.isArray(data)) state.accounts = data
  }

  async function showPoster(payload: RenderPayload): Promise<void> {
    if (state.posterUrl) return
    const urlOf = (id: string) =>
      session.restoredMediaUrls.value[id] ??
      session.seedMedia.value.find(({ orgFileId }) => orgFileId === id)?.srcUrl
    const url = await makePoster(payload, urlOf)
    if (!url) return
    if (state.posterUrl || state.heldPayload !== payload) URL.revokeObjectURL(url)
    else state.posterUrl = url
  }

  function forgetRequest(): void {
    if (state.posterUrl) URL.revokeObjectURL(state.posterUrl)
    Object.assign(state, { heldPayload: null, posterUrl: null })
  }

  const applyExportSettings = (choices: ExportChoices) => session.chooseExport(choices)

  async function generateExport(settings: ExportSettings, target: RenderTarget = 'cloud'): Promise<void> {
    const composition = editor()?.comp.composition
    if (!state.heldPayload || !composition) return
    const order = orderFrom(composition, settings, title.value)
    const film = createFilm({
      renderId: target === 'local' ? newRenderId() : null,
      where: target,
      title: title.value,
      madeFrom: sourceNow(),
      home: homeOf(session),
      output: order.output,
      canMinimize: false,
      phase: { is: 'preparing', stage: '' },
    })
    films.show(film)
    setTimeout(() => (film.canMinimize = true), MINIMIZE_AFTER_MS)
    if (target === 'local') return making.makeHere(film, order)
    const blocked = cloudBlockedReason(settings, durationMs.value, order.composition, missing.value)
    await making.makeInCloud(film, order, blocked)
  }

  /** The render goes on in the small bar, and the edit is free again. */
  function minimizeExport(): void {
    list.selectShown()
    state.exportDialogOpen = false
  }

  // ---- When it is finished ----

  /** Without destinations the video takes the place of a post's. */
  async function exportToDestinations(destinations: ExportDestinations | null): Promise<void> {
    const { shown } = state
    if (shown && (destinations || shown.home.mode === 'variant')) await delivery.send(shown, destinations)
  }

  const retryDelivery = async () => state.shown && delivery.retry(state.shown)
  const saveFile = async (row: ExportResult) => state.shown && delivery.saveFile(state.shown, row)

  /** The film itself was saved from the dialog; its further shapes, if it has any, still wait. */
  async function noteSaved(): Promise<void> {
    const { shown } = state
    const video = shown && videoOf(shown)
    if (!video || video.localVariants.length + video.cloudVariants.length > 0) return
    await list.noteDelivered(shown)
  }

  function openResult({ open }: ExportResult): void {
    if (open?.kind === 'path') void currentEditorShell()?.revealInFolder?.({ path: open.path })
    if (open?.kind !== 'cloud-file') return
    useFileReveal().requestReveal(open.orgFileId)
    state.exportDialogOpen = false
    session.minimized.value = true
  }

  /** What still runs or was not saved outlives the editor. */
  function editorClosed(): void {
    state.exportDialogOpen = false
    session.minimized.value = false
    forgetRequest()
    const { shown } = state
    if (shown && !isBeingMade(shown) && videoOf(shown)?.isDelivered !== false) films.show(null)
    list.selectShown()
  }

  return {
    state,
    session,
    editor,
    missing,
    list,
    interrupted,
    title,
    standing,
    defaultFileName,
    durationMs,
    beginExport,
    beginAnew,
    editorClosed,
    applyExportSettings,
    loadSocialDestinations,
    captureFrame: (timeMs: number) => captureCoverFrame(editor(), timeMs),
    generateExport,
    pauseRender: making.pauseRender,
    resumeRender: making.resumeRender,
    cancelRender: making.cancelRender,
    minimizeExport,
    exportToDestinations,
    retryDelivery,
    saveFile,
    noteSaved,
    openResult,
  }
}

/** The video of a post is opened under a title of its own, such as "Edit — Summer sale", and has no project. */
function exportTitle({ mode, title, projectName }: EditorSession): string {
  return mode.value === 'variant' ? title.value.replace(/^Edit\s*[—-]\s*/, '') : projectName.value
}
