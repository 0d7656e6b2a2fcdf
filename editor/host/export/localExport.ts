import type { RenderEvent } from '../../../bridge/localRender'
import { clipEndMs } from '../../model/media'
import type { EditorComposition } from '../../model/types'
import { atOutputSize } from '../../render/prepare/atOutputSize'
import { prepareRenderPlan } from '../../render/prepare/prepareRenderPlan'
import { currentEditorShell, type LocalRenderOutput } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { exportOutputSize, type ExportSettings } from './exportSettings'

export type LocalOutcome =
  | { outcome: 'done'; output: LocalRenderOutput }
  | { outcome: 'cancelled' }
  | { outcome: 'unavailable' }
  | { outcome: 'refused'; reasons: string[] }
  | { outcome: 'failed'; message: string }

interface LocalExport {
  composition: EditorComposition
  settings: ExportSettings
  orgId: string
  projectName: string
  isCancelled: () => boolean
  onStage: (stage: string) => void
  onEvent: (event: RenderEvent) => void
}

/** Few pictures are drawn before anyone has read their number. */
const COUNTED_PICTURES = 4

/** The shell renders one video at a time, and a cancelled one takes a moment to end. */
let ending: Promise<unknown> = Promise.resolve()

/** Prepares the plan of an export and has the shell render it. Never rejects. */
export async function renderLocally(wanted: LocalExport): Promise<LocalOutcome> {
  const { composition, settings, isCancelled, onStage, onEvent } = wanted
  const shell = currentEditorShell()
  if (!shell?.localRenderPlan) return { outcome: 'unavailable' }
  onStage('Preparing titles')
  try {
    const { plan, reasons } = await prepareRenderPlan(
      atOutputSize(composition, { ...exportOutputSize(settings), fps: settings.fps }),
      wanted.orgId,
      planOptions(wanted),
      (done, total) => {
        if (total > COUNTED_PICTURES) onStage(`Preparing titles — ${done} of ${total}`)
      },
    )
    await ending
    if (isCancelled()) return { outcome: 'cancelled' }
    if (!plan) return { outcome: 'refused', reasons }

    onStage('Rendering on this device')
    const rendering = shell.localRenderPlan(plan, onEvent)
    ending = rendering.catch(() => undefined)
    const output = await rendering
    return output && !isCancelled() ? { outcome: 'done', output } : { outcome: 'cancelled' }
  } catch (error) {
    return { outcome: 'failed', message: messageOf(error, 'unknown') }
  }
}

function planOptions({ composition, settings, projectName }: LocalExport) {
  const { quality, excludeAudio, audioOnly, container, audioFormat, rangeStartMs, rangeEndMs } = settings
  const endMs = Math.max(0, ...composition.clips.map(clipEndMs))
  const isWhole = rangeStartMs === 0 && rangeEndMs === 0
  return {
    quality,
    excludeAudio,
    audioOnly,
    container,
    audioFormat,
    outputName: projectName || 'export',
    range: isWhole ? null : { fromMs: rangeStartMs, toMs: rangeEndMs || endMs },
  }
}
