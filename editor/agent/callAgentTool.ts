/*
 * Runs one tool for an assistant and turns its result or its error into an answer. The call first
 * waits for a session that is being restored, then gives the tool its context and wraps a changing
 * tool in one history step. Successful changes and failures go to the activity list, and the facts
 * are reduced to plain JSON on the way out.
 */
import type { AgentAnswer } from '../../bridge/agent'
import { useEditorAuth } from '../services/accountSession'
import { currentEditorShell } from '../services/editorShell'
import { messageOf } from '../services/messageOf'
import { agentToolContext, ProjectLeftError, recordAgentActivity } from '../workspace/activeEditor'
import { AGENT_TOOLS, findAgentTool } from './catalogue'
import { until } from './editorWaits'
import { withKnownColors } from './knownColors'
import { ToolError, type ToolArguments } from './toolRecord'

const SIGN_IN_MS = 10_000

/** Runs a tool. It answers also when the tool fails. */
export async function callAgentTool(name: string, args: ToolArguments = {}): Promise<AgentAnswer> {
  const tool = findAgentTool(name)
  if (!tool) {
    const available = AGENT_TOOLS.map(known => known.name).join(', ')
    return {
      ok: false,
      summary: `No tool called "${name}".`,
      error: `Unknown tool "${name}". Available: ${available}.`,
    }
  }
  // Must come before the context, which takes up the workspace id as it is at that moment.
  await signInSettled()
  const context = agentToolContext(currentEditorShell()?.connection.orgId ?? null)
  const { comp } = context
  const known = withKnownColors(args)
  const run = () => tool.run(known.args, context)
  try {
    // Stays outside the history step but inside the `try`, so its failure is answered too.
    await tool.prepare?.(known.args, context)
    const told = await (tool.readOnly || !comp ? run() : comp.asOneStep(run))
    const answer = shapeToolAnswer({ ...told, summary: [told.summary, ...known.notes].join(' ') })
    if (!tool.readOnly) recordAgentActivity(name, answer.summary, true)
    return answer
  } catch (error) {
    const message = messageOf(error, 'unknown error')
    // These two errors carry sentences meant to be read as they are; others get the tool's name in
    // front.
    const isSentence = error instanceof ToolError || error instanceof ProjectLeftError
    const text = isSentence ? message : `${name} failed: ${message}`
    recordAgentActivity(name, text, false)
    return { ok: false, summary: text, error: text }
  }
}

/** A page that has just started takes up the session of the last time first. */
async function signInSettled(): Promise<void> {
  const { orgId, auth } = currentEditorShell()?.connection ?? {}
  if (orgId || typeof auth !== 'object') return
  const { step } = useEditorAuth()
  await until(() => step.value !== 'restoring', SIGN_IN_MS, 50)
}

/** Only plain data can leave the page. */
export function shapeToolAnswer(answer: AgentAnswer): AgentAnswer {
  if (!answer.ok || answer.data === undefined) return answer
  const { data, ...rest } = answer
  try {
    // The round trip turns NaN into null and throws on a cycle.
    return { ...rest, data: JSON.parse(JSON.stringify(data)) }
  } catch (error) {
    const reason = messageOf(error, 'unknown error')
    return { ...rest, summary: `${answer.summary} (the details could not be serialised: ${reason})` }
  }
}
