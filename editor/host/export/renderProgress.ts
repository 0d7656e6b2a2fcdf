import { clamp } from '../../model/numbers'
import type { RenderTarget } from './renderTarget'

interface Stage {
  start: number
  end: number
  label: string
}

const localStages: readonly Stage[] = [
  { start: 0, end: 8, label: 'Reading your clips' },
  { start: 8, end: 16, label: 'Mixing the sound' },
  { start: 16, end: 92, label: 'Rendering the picture' },
  { start: 92, end: 97, label: 'Joining the timeline' },
  { start: 97, end: 100, label: 'Writing the file' },
]
const cloudStages: readonly Stage[] = [
  { start: 0, end: 10, label: 'Fetching your clips' },
  { start: 10, end: 30, label: 'Preparing clips' },
  { start: 30, end: 38, label: 'Joining the timeline' },
  { start: 38, end: 90, label: 'Overlays, text and sound' },
  { start: 90, end: 100, label: 'Saving your video' },
]
const stagesOf = (where: RenderTarget) => (where === 'local' ? localStages : cloudStages)

/** The list of stages, marked by the one that the renderer names, or else by its progress. */
export function markedStages(where: RenderTarget, named: string, progress: number) {
  const stages = stagesOf(where)
  const byName = stages.findIndex(({ label }) => named.startsWith(label))
  const current = byName >= 0 ? byName : stages.filter(({ end }) => end <= progress).length
  return stages.map(({ label }, index) => {
    const state: 'done' | 'active' | 'pending' =
      index < current ? 'done' : index === current ? 'active' : 'pending'
    return { label, state }
  })
}

const anywhereTips = [
  'Your edit is rendered at full quality — not the preview quality.',
  'Transitions are rendered frame-exact, so cuts land where you put them.',
]
const leaveTip = 'You can minimise this and carry on working — we’ll let you know.'
const localTips = ['Your footage never leaves this machine for a local export.', ...anywhereTips]
const cloudTips = [
  'Bigger frames and higher quality take a little longer to encode.',
  ...anywhereTips,
  'Text and overlays are burned in at export, never re-encoded twice.',
]

/** The first tip follows the last, and any tip of another list. */
export function tipAfter(tip: string, where: RenderTarget, canMinimize: boolean): string {
  const always = where === 'local' ? localTips : cloudTips
  const tips = canMinimize ? [...always, leaveTip] : always
  return tips[(tips.indexOf(tip) + 1) % tips.length] ?? ''
}

const LOOKAHEAD = 0.6
const EASING = 0.04

/**
 * What the ring shows on the next frame. It glides to the reported progress and, while nothing is reported, on
 * into the rest of the stage, so that it never stands still nor runs ahead of the work.
 */
export function nextShownProgress(shown: number, progress: number, where: RenderTarget): number {
  const stageEnd = stagesOf(where).find(({ end }) => end > progress)?.end ?? progress
  const lookahead = progress + (stageEnd - progress) * LOOKAHEAD
  const target = progress >= 100 ? 100 : clamp(shown, progress, lookahead)
  const next = shown + (target - shown) * EASING
  return progress >= 100 && next > 99.5 ? 100 : next
}

/** "42s", "1m 05s". */
export function elapsedText(seconds: number): string {
  if (seconds < 60) return `${seconds}s`
  return `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`
}

/** Coarse on purpose: an estimate that counts seconds claims more than it knows. */
export function remainingText(remainingMs: number): string {
  const seconds = Math.max(5, Math.ceil(remainingMs / 5000) * 5)
  if (seconds < 60) return `about ${seconds} s left`
  const minutes = Math.round(seconds / 60)
  return minutes < 60 ? `about ${minutes} min left` : `about ${Math.round(minutes / 6) / 10} h left`
}
