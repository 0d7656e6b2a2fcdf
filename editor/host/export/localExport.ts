import type { RenderEvent } from '../../../bridge/localRender'
import { atOutputSize } from '../../render/prepare/atOutputSize'
import { prepareRenderPlan } from '../../render/prepare/prepareRenderPlan'
import { currentEditorShell, type LocalRenderOutput } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import type { FilmOrder } from './filmOrder'

export type LocalOutcome =
  | { outcome: 'done'; output: LocalRenderOutput }
  | { outcome: 'cancelled' }
  | { outcome: 'unavailable' }
  | { outcome: 'refused'; reasons: string[] }
  | { outcome: 'failed'; message: string }

interface Follower {
  /** The film's name for the shell. Without one, the shell refuses it while another is being made. */
  renderId?: string | null
  isCancelled?: () => boolean
  /** Before the shell has it, in words for people. */
  onStage?: (stage: string) => void
  onEvent?: (event: RenderEvent) => void
}

/** As the shell takes it: "r", then small letters and digits. */
export const newRenderId = () => `r${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8)}`

/** Few pictures are drawn before anyone has read their number. */
const COUNTED_PICTURES = 4

/** Makes a film on this machine. Never rejects. */
export async function renderLocally(
  { composition, output, format }: FilmOrder,
  orgId: string,
  { renderId, isCancelled = () => false, onStage = () => {}, onEvent }: Follower = {},
): Promise<LocalOutcome> {
  const shell = currentEditorShell()
  if (!shell?.localRenderPlan) return { outcome: 'unavailable' }
  onStage('Preparing titles')
  try {
    const { plan, reasons } = await prepareRenderPlan(
      atOutputSize(composition, output),
      orgId,
      { ...format, outputName: format.outputName || 'export' },
      (done, total) => {
        if (total > COUNTED_PICTURES) onStage(`Preparing titles — ${done} of ${total}`)
      },
    )
    if (isCancelled()) return { outcome: 'cancelled' }
    if (!plan) return { outcome: 'refused', reasons }

    const made = await shell.localRenderPlan(renderId ? { ...plan, id: renderId } : plan, onEvent)
    return made && !isCancelled() ? { outcome: 'done', output: made } : { outcome: 'cancelled' }
  } catch (error) {
    return { outcome: 'failed', message: messageOf(error, 'unknown') }
  }
}
