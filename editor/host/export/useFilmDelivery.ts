/*
 * Carries a rendered film to its destinations and keeps the film's phase in step with that work.
 * First deliveries and retries go through `send`, while saving one file again goes straight to
 * `whileSending`; that wrapper sets the phase to 'sending' and afterwards to 'sent' with the
 * result lines. The lines kept in the 'sent' phase are what a later retry or single save starts
 * from. Once they count as complete, the render list is told.
 */
import type { Ref } from 'vue'
import type { EditorSession } from '../../services/project/useEditorSession'
import type { Notify } from '../../workspace/editorToast'
import { deliver } from './delivery/deliver'
import type { DeliveryOrder } from './delivery/order'
import { createReport } from './delivery/report'
import { replacePostVideo, type VariantTarget } from './delivery/replacePostVideo'
import { saveAgain } from './delivery/saveOnDevice'
import { initialDestinations, type ExportDestinations } from './exportDestinations'
import { isComplete, type ExportResult } from './exportResult'
import { videoOf, type FilmExport, type RenderedVideo } from './renderState'
import type { RenderList } from './useRenderList'

interface Wiring {
  orgId: Readonly<Ref<string | null>>
  session: EditorSession
  notify: Notify
  list: RenderList
}

/**
 * Used when `to` is null, so the order has a full set of destinations with the device switched
 * off.
 */
const postOnly = { ...initialDestinations({ target: 'local' }), device: { enabled: false } }

/** Sends finished films to their places. */
export function useFilmDelivery({ orgId, session, notify, list }: Wiring) {
  /** The lines of what became of it; none when it has no video yet. */
  async function send(
    film: FilmExport,
    to: ExportDestinations | null,
    earlier: readonly ExportResult[] = [],
  ): Promise<ExportResult[]> {
    const video = videoOf(film)
    // A film that is already being sent is turned away, so a second click cannot start the same
    // delivery twice.
    if (!video || film.phase.is === 'sending') return []
    const work = (order: DeliveryOrder) => (to ? deliver(order, earlier) : replacePost(film, order))
    const results = await whileSending(film, video, to, work)
    if (isComplete(results)) await list.noteDelivered(film)
    if (results.every(({ ok }) => ok)) session.filesChangedSignal.value++
    return results
  }

  async function whileSending(
    film: FilmExport,
    video: RenderedVideo,
    to: ExportDestinations | null,
    work: (order: DeliveryOrder) => Promise<ExportResult[]>,
  ): Promise<ExportResult[]> {
    film.phase = { is: 'sending', video, to, stage: '' }
    let results: ExportResult[] = []
    try {
      results = await work({
        rendered: video,
        destinations: to ?? postOnly,
        defaultFileName: film.title || 'video',
        orgId: orgId.value,
        home: film.home,
        onStage(stage) {
          // A stage may be reported after the film has left 'sending', and the phase that follows
          // has no stage to set.
          if (film.phase.is === 'sending') film.phase.stage = stage
        },
      })
    } finally {
      // Runs also when `work` throws: the film then ends as 'sent' with no lines instead of
      // staying in 'sending', where `send` would refuse each further try. The error still reaches
      // the caller.
      film.phase = { is: 'sent', video, to, results }
    }
    return results
  }

  /** The edit of a post's video takes its place. */
  async function replacePost({ home }: FilmExport, order: DeliveryOrder): Promise<ExportResult[]> {
    const report = createReport()
    await replacePostVideo(order, home.variantTarget as VariantTarget | null, report)
    if (isComplete(report.rows)) notify('Edited video saved — ready to publish')
    return report.rows
  }

  /** Once more to the places that were not reached. */
  async function retry(film: FilmExport): Promise<void> {
    if (film.phase.is === 'sent') await send(film, film.phase.to, film.phase.results)
  }

  /** Asks once more where one of the files should go. */
  async function saveFile(film: FilmExport, row: ExportResult): Promise<void> {
    if (film.phase.is !== 'sent') return
    const { video, to, results: earlier } = film.phase
    const results = await whileSending(film, video, to, async order => {
      const saved = await saveAgain(order, row.key)
      // Just the line with the same key is swapped. With lines a, b and c and a row for b, the
      // outcome is a, the new b, c.
      return earlier.map(line => (line.key === row.key ? saved : line))
    })
    if (isComplete(results)) await list.noteDelivered(film)
  }

  return { send, retry, saveFile }
}
