/*
 * Turns the html of an animation block into a single preview frame or into finished footage, using
 * functions that the editor shell may or may not offer. Both paths refuse early when the block,
 * the shell function or the html is missing, and build the same kind of request, so a preview and
 * a render work from the same document and assets. A render also moves the block through its
 * statuses and leaves an event message about how it ended. Expected failures come back as values
 * with an error text.
 */
import type { AnimateFrameResult, AnimateProgress } from '../../../bridge/animate'
import { clamp } from '../../model/numbers'
import type { CompositionStore } from '../../model/store'
import type { AnimateBlock, EditorClip } from '../../model/types'
import { currentEditorShell } from '../../services/editorShell'
import { animateRenderDocument, animateRequestAssets } from './blockDocuments'
import { checkAnimateHtml } from './checkAnimateHtml'

type AnimateRenderOutcome =
  { ok: true; durationMs: number; frames: number; alpha: boolean } | { ok: false; error: string }

/**
 * The literal false lets a check of `ok` tell this apart from a success.
 */
const refused = (error: string) => ({ ok: false as const, error })
export const BLOCK_GONE = 'That block is gone.'
const CANNOT_RENDER = 'This build cannot render animations.'
const NO_HTML = 'The block has no html yet — call animate_set_html first.'

/**
 * The document is built before the wait for assets, so html that changes during that wait does not
 * get into this request. A block duration of 0 falls back to the length of the clip.
 */
async function requestFor(comp: CompositionStore, clip: EditorClip, animate: AnimateBlock) {
  const { width, height, fps, durationMs } = animate
  const request = {
    document: animateRenderDocument(clip),
    width,
    height,
    fps,
    durationMs: durationMs || clip.durationMs,
  }
  return { ...request, assets: await animateRequestAssets(comp, clip) }
}

/** One moment of a block, as its footage will show it. */
export async function previewAnimateFrame(
  comp: CompositionStore,
  clipId: string,
  atMs: number,
): Promise<AnimateFrameResult> {
  const clip = comp.clipById(clipId)
  if (!clip?.animate) return refused(BLOCK_GONE)
  const draw = currentEditorShell()?.animationFrame
  if (!draw) return refused(CANNOT_RENDER)
  if (!clip.animate.html.trim()) return refused(NO_HTML)
  const request = await requestFor(comp, clip, clip.animate)
  // Moments outside the animation are moved to its nearest end: with a duration of 4000, 5200
  // becomes 4000 and -100 becomes 0.
  return draw({ ...request, atMs: clamp(atMs, 0, request.durationMs) })
}

/** Makes footage of a block, which takes its place on the timeline. */
export async function renderAnimateBlock(
  comp: CompositionStore,
  clipId: string,
  onProgress?: (progress: AnimateProgress) => void,
): Promise<AnimateRenderOutcome> {
  const clip = comp.clipById(clipId)
  if (!clip?.animate) return refused(BLOCK_GONE)
  const render = currentEditorShell()?.renderAnimation
  if (!render) return refused(CANNOT_RENDER)
  const { html, status } = clip.animate
  if (!html.trim()) return refused(NO_HTML)
  const problem = checkAnimateHtml(html)
  if (problem) return refused(problem)
  if (status === 'rendering') return refused('A render of this block is already running.')

  // Set before the first await, so that a second call meanwhile meets the 'rendering' check above
  // and is refused.
  comp.updateAnimate(clipId, { status: 'rendering', error: null })
  const request = { ...(await requestFor(comp, clip, clip.animate)), clipId, label: clip.label }
  const result = await render(request, onProgress).catch((error: Error) => refused(error.message))
  if (!result.ok) {
    const { error } = result
    // Results made by refused() carry no `cancelled` field, so its presence is tested before it is
    // read.
    const isStopped = 'cancelled' in result && result.cancelled === true
    // 'ready' fits here because blank html was refused earlier. A stopped render leaves no error
    // on the block.
    comp.updateAnimate(clipId, { status: 'ready', error: isStopped ? null : error })
    comp.addAnimateMessage(clipId, {
      role: 'event',
      text: isStopped ? 'Render stopped.' : `Render failed: ${error}`,
      error: !isStopped,
    })
    return refused(error)
  }
  const { file, durationMs, width, height, frames, alpha } = result
  comp.resolveAnimateRender(clipId, {
    orgFileId: `local:${file.id}`,
    srcUrl: file.url,
    mimeType: file.mimeType || 'video/webm',
    durationMs,
    alpha,
  })
  comp.updateAnimate(clipId, { renderedHtml: html }) // it may have been rewritten meanwhile
  const seconds = (durationMs / 1000).toFixed(1)
  const note = alpha ? '' : ' (no transparency on this build)'
  comp.addAnimateMessage(clipId, {
    role: 'event',
    text: `Rendered ${seconds} s at ${width}×${height}${note}.`,
  })
  return { ok: true, durationMs, frames, alpha }
}
