/*
 * Connects the channels that pages call to two ways of rendering: plans, which RenderJobs runs and
 * can take up again after a quit, and single-pass jobs, which SinglePassRender runs. Both share
 * one FfmpegFinder. Calls that end in a plan's film pass through answer, which turns errors into
 * plain answers and adds preview URLs by way of withPreviews. Progress is pushed to the window
 * that asked, and the returned object serves the start and the end of the application.
 */
import type { RenderPlanAnswer, RenderResult } from '../../bridge/localRender'
import { messageOf, textOr } from '../calls'
import type { RenderSink } from './activeRender'
import type { AskingWindow, RenderDeps } from './deps'
import { FfmpegFinder } from './ffmpegFinder'
import { RenderJobs } from './renderJobs'
import { SinglePassRender } from './singlePass'

interface Renderer {
  /** Also runs the animations' FFmpeg. */
  finder: FfmpegFinder
  /** Once, when the shell has started. */
  sweepOldRenders(): Promise<void>
  /** When the application quits: the next start offers to go on with the render. */
  abandonForQuit(): void
}

/** Answers the pages' calls for renders. */
export function registerRender(deps: RenderDeps): Renderer {
  const { handle } = deps
  const finder = new FfmpegFinder(deps)
  const jobs = new RenderJobs(deps, finder)
  const single = new SinglePassRender(finder, deps.pathForGrant)

  const granted = async (path: string) => (await deps.grantShellFile(path))?.url ?? null

  async function withPreviews(result: RenderResult): Promise<RenderResult> {
    const variants = (result.variants ?? []).map(async variant => ({
      ...variant,
      previewUrl: await granted(variant.path),
    }))
    return { ...result, previewUrl: await granted(result.path), variants: await Promise.all(variants) }
  }

  /** Who has left meanwhile finds the film in their list when they are back; the next person may not play it. */
  async function answer(run: () => Promise<RenderResult | null>): Promise<RenderPlanAnswer> {
    // Read before run starts, since the person may change during a long render. A null result and
    // a change of person both come back as cancelled, and in neither case is a preview URL
    // granted.
    const person = deps.person()
    try {
      const result = await run()
      return result && person === deps.person()
        ? { ok: true, ...(await withPreviews(result)) }
        : { ok: true, cancelled: true }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  /** Fails once the window is gone, and is then told nothing more. */
  const eventsTo =
    (asking: AskingWindow): RenderSink =>
    event =>
      asking.push('tovu:local-render-event', event)

  handle('tovu:local-render-available', () => finder.localRenderAvailable())
  handle('tovu:local-render-plan', (asking, plan) =>
    answer(() => jobs.runLocalRenderPlan(plan, eventsTo(asking))),
  )
  handle('tovu:local-render-resume-pending', (asking, id) =>
    answer(() => jobs.resumePendingLocalRenderPlan(eventsTo(asking), textOr(id, undefined))),
  )
  handle('tovu:local-render-attach', async (asking, id) => {
    const wanted = textOr(id, '')
    // A render under way is followed first; without one the finished films are searched. Its
    // promise is not awaited here, so that a failure is caught inside answer.
    const film = jobs.attachLocalRender(eventsTo(asking), wanted) ?? (await jobs.finishedLocalRender(wanted))
    return film ? answer(async () => film) : { ok: true, idle: true }
  })
  handle('tovu:local-render-status', async () => {
    const status = await jobs.localRenderStatus()
    const films = [status, ...(status?.others ?? [])].filter(film => film?.kind === 'done')
    // The results are replaced in place, so the status returned below carries the URLs. A null
    // status gives an empty list.
    await Promise.all(films.map(async film => (film.result = await withPreviews(film.result))))
    return status
  })
  handle('tovu:local-render-ack', (_asking, id, what) =>
    jobs.acknowledgeLocalRender(String(id), what === 'saved' ? 'saved' : 'dismissed'),
  )
  handle('tovu:local-render-forget', async (_asking, person) => {
    const wanted = textOr(person, '')
    if (wanted) await jobs.forgetLocalRenders(wanted)
  })
  handle('tovu:local-render-pause', () => jobs.pauseLocalRenderPlan())
  handle('tovu:local-render-resume', () => jobs.resumeLocalRenderPlan())
  handle('tovu:local-render-pending', () => jobs.pendingLocalRenderPlan())
  handle('tovu:local-render-discard-pending', () => jobs.discardPendingLocalRenderPlan())
  handle('tovu:local-render-cancel', (_asking, id) => {
    // A cancel without an id stops both kinds of render; one with an id leaves the single pass
    // alone.
    if (!id) single.cancelLocalRender()
    jobs.cancelLocalRenderPlan(textOr(id, undefined))
  })
  handle('tovu:local-render', async (asking, job) => {
    const onProgress = (percent: number, stage: string) => {
      try {
        asking.push('tovu:local-render-progress', { percent, stage })
      } catch {
        // The render goes on without its window.
      }
    }
    try {
      return { ok: true, ...(await single.runLocalRender(job, onProgress)) }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  })

  return {
    finder,
    sweepOldRenders: () => jobs.sweepOldRenders(),
    // The single pass is stopped for good, while the jobs are left for the next start. The cleanup
    // is started but not awaited, as the caller gets nothing to wait for.
    abandonForQuit: () => {
      single.cancelLocalRender()
      void single.cleanup()
      jobs.abandonForQuit()
    },
  }
}
