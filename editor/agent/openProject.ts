import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import type { EditorClip } from '../model/types'
import { pictureAspect } from '../render/capture/pictureAspect'
import { showMoment } from './stageTurns'
import { refuseTool, type ToolArguments, type ToolContext } from './toolRecord'

/** What tools need of the editor that is open. */

export function requireProject({ comp }: ToolContext): CompositionStore {
  return (
    comp ??
    refuseTool(
      'No project is open. Call `create_project` for a new video, or `list_projects` then `open_project` to continue an existing one.',
    )
  )
}

/** `missing` says what a tool can't photograph without the stage. */
export function requireStage({ stageEl }: ToolContext, missing: string): HTMLElement {
  return (
    stageEl ??
    refuseTool(
      `The preview is not on screen, so ${missing} to capture. Bring the Tovu-Mallo window forward and try again.`,
    )
  )
}

export function requireWorkspace({ orgId }: ToolContext): string {
  return (
    orgId ?? refuseTool('Not signed in to a workspace yet — open Tovu-Mallo and sign in, then try again.')
  )
}

export function requireClip(context: ToolContext, clipId: string): EditorClip {
  return (
    requireProject(context).clipById(clipId) ??
    refuseTool(
      `No clip with id ${clipId}. Call \`describe_project\` for the current clip ids — they change when clips are split or removed.`,
    )
  )
}

/** For tools that put a clip on another layer: it keeps its size there by its shape, which may not be known yet. */
export async function learnClipShape({ clip_id: id }: ToolArguments, { comp }: ToolContext): Promise<void> {
  const clip = typeof id === 'string' ? comp?.clipById(id) : null
  if (clip) await pictureAspect(clip)
}

/** Shows the person what a tool touched. */
export function revealClip(
  context: ToolContext,
  clip: EditorClip | null,
  options: { seek?: boolean } = {},
): void {
  const { comp } = context
  if (!comp || !clip) return
  comp.selectClip(clip.id)
  if (options.seek === false) return
  context.playback?.pause()
  showMoment(context, clip.startMs + Math.min(200, clip.durationMs / 2))
}

export function projectTotals(context: ToolContext) {
  const { durationMs, composition } = requireProject(context)
  return {
    durationMs: Math.round(durationMs),
    duration: timecode(durationMs),
    clipCount: composition.clips.length,
  }
}

/** A clip's name as sentences quote it. */
export const quoted = (name: string | undefined) => `"${name ?? ''}"`
