import { atMostAtOnce } from '../services/atMostAtOnce'
import { currentEditorShell } from '../services/editorShell'
import { inTime } from '../services/inTime'
import { pause } from '../services/pause'
import { saveWaitMs } from '../services/project/cloudSave'
import { useEditorSession } from '../services/project/useEditorSession'
import { agentEditorReady } from '../workspace/activeEditor'
import { refuseTool, type ToolContext } from './toolRecord'

const OPENING_MS = 15_000
export const OPENING_WITH_MEDIA_MS = 60_000
const CLOSING_MS = 5000
/** For tools that are about the save itself. The answer may never come. */
const SAVING_MS = 60_000
/** The editor's first frame, or its last, settles. */
const SETTLING_MS = 50

/** Answers whether it came true in time. */
export async function until(isTrue: () => boolean, withinMs: number, everyMs: number): Promise<boolean> {
  const deadline = Date.now() + withinMs
  while (!isTrue()) {
    if (Date.now() > deadline) return false
    await pause(everyMs)
  }
  return true
}

const oneAtATime = atMostAtOnce(1)

/**
 * Has tools that open a project do so one after the other, each in place of the project that is open by then: of
 * two that replaced the same one, the first would be lost.
 */
export function openInTurn<T>(context: ToolContext, open: () => Promise<T>): Promise<T> {
  return oneAtATime(() => {
    context.followOpenProject()
    return open()
  })
}

/** Waits until the project that is being opened can be edited; the call is about that one from then on. */
export async function waitForEditor(context: ToolContext, withinMs = OPENING_MS): Promise<void> {
  if (!(await until(() => agentEditorReady.value, withinMs, 100)))
    refuseTool('The editor did not finish opening in time.')
  await pause(SETTLING_MS)
  context.followOpenProject()
}

/**
 * Refuses to go on when the open project can be saved neither in the cloud nor on this device. Answers whether the
 * cloud said anything in time.
 */
export async function keepOpenProject(context: ToolContext): Promise<boolean> {
  if (!agentEditorReady.value) return true
  const session = useEditorSession()
  const saving = saveOpenProject(context).then(() => true)
  const isAnswered = (await inTime(saving, saveWaitMs)) ?? false
  const isSafeHere = Boolean(currentEditorShell()?.projectVault) && !session.vaultFailing.value
  const trouble = session.saveError.value ?? (isAnswered ? null : 'the server doesn’t answer')
  if (trouble && !isSafeHere) {
    refuseTool(
      `The project that is open could not be saved, so it was left open — ${trouble}. Call \`save_project\` once that is mended.`,
    )
  }
  return isAnswered
}

/** Saves the project that is open and closes it. */
export async function waitForEditorClosed(context: ToolContext): Promise<void> {
  if (!agentEditorReady.value) return
  const session = useEditorSession()
  if (await keepOpenProject(context)) await session.leave()
  else session.close() // it has been waited for
  if (!(await until(() => !agentEditorReady.value, CLOSING_MS, 50)))
    refuseTool('The project that was open would not close.')
  await pause(SETTLING_MS)
}

/** Saves at once, also the edits that the editor has not handed over yet. */
export async function saveOpenProject({ comp, orgId }: ToolContext): Promise<void> {
  if (!comp || !orgId) return
  const session = useEditorSession()
  const snapshot = comp.snapshotForSave()
  if (!session.isConfirmed(snapshot.composition)) session.queueSave(orgId, () => snapshot)
  await inTime(session.flushSave(orgId), SAVING_MS)
}
