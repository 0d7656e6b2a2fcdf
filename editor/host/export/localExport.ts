import type { RenderEvent } from '../../../bridge/localRender'
import { atOutputSize } from '../../render/prepare/atOutputSize'
import { prepareRenderPlan } from '../../render/prepare/prepareRenderPlan'
import { currentEditorShell, type EditorShell, type LocalRenderOutput } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import type { FilmOrder } from './filmOrder'

export type LocalOutcome =
  | { outcome: 'done'; output: LocalRenderOutput }
  | { outcome: 'cancelled' }
  | { outcome: 'unavailable' }
  | { outcome: 'refused'; reasons: string[] }
  | { outcome: 'failed'; message: string }

interface Follower {
  isCancelled?: () => boolean
  /** Before the shell has it, in words for people. */
  onStage?: (stage: string) => void
  /** The shell has it. */
  onStart?: (stage: string) => void
  onEvent?: (event: RenderEvent) => void
  /** Another film has to end first. Without this the shell refuses a second one. */
  onWait?: () => void
}

/** Few pictures are drawn before anyone has read their number. */
const COUNTED_PICTURES = 4

/** The shell renders one video at a time, and a cancelled one takes a moment to end. */
let running: Promise<unknown> | null = null

/** Makes a film on this machine. Never rejects. */
export async function renderLocally(
  { composition, output, format }: FilmOrder,
  orgId: string,
  { isCancelled = () => false, onStage = () => {}, onStart = () => {}, onEvent, onWait }: Follower = {},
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
    if (onWait) await waitForTurn(shell, isCancelled, onWait)
    if (isCancelled()) return { outcome: 'cancelled' }

    onStart('Rendering on this device')
    const made = await takeTurn(shell.localRenderPlan(plan, onEvent))
    return made && !isCancelled() ? { outcome: 'done', output: made } : { outcome: 'cancelled' }
  } catch (error) {
    return { outcome: 'failed', message: messageOf(error, 'unknown') }
  }
}

async function waitForTurn(
  shell: EditorShell,
  isCancelled: () => boolean,
  onWait: () => void,
): Promise<void> {
  while (!isCancelled()) {
    const before = running ?? (await renderElsewhere(shell))?.end
    if (!before) return
    onWait()
    await before.catch(() => undefined)
  }
}

/** Another window, or this one before it was loaded anew, has the shell render; null when nothing runs. */
async function renderElsewhere({ localRenderStatus, attachLocalRender }: EditorShell) {
  const status = await localRenderStatus?.().catch(() => null)
  return status?.kind === 'running' && attachLocalRender ? { end: attachLocalRender() } : null
}

/** The next film waits for the end of this render. */
export function takeTurn<Output>(rendering: Promise<Output>): Promise<Output> {
  const turn = Promise.allSettled([running, rendering]).then(() => {
    if (running === turn) running = null
  })
  running = turn
  return rendering
}
