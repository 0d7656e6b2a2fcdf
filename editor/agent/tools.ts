/*
 * Publishes the catalogue of agent tools and runs them by name. A call is looked up, given a
 * context for the workspace of the current shell, and always ends in an answer: refusals and
 * unexpected errors are caught here and turned into text.
 */
import type { AgentAnswer, AgentTool } from '../../bridge/agent'
import { currentEditorShell } from '../services/editorShell'
import { agentToolContext } from '../workspace/activeEditor'
import { saveProject } from './projectTools'
import { ToolError, type ToolRecord } from './toolRecord'

/** The catalogue, in the order in which it is published. */
const tools: readonly ToolRecord[] = [saveProject]

export function listAgentTools(options: { animate: boolean }): AgentTool[] {
  // Without `animate`, tools are left out by the prefix of their name. `run` is stripped from what
  // is published.
  return tools
    .filter(tool => options.animate || !tool.name.startsWith('animate_'))
    .map(({ run: _, ...record }) => record)
}

export function agentInstructionsFor(_options: { animate: boolean }): string {
  return ''
}

/** Runs a tool. It answers also when the tool fails. */
export async function callAgentTool(name: string, args: Record<string, unknown> = {}): Promise<AgentAnswer> {
  const tool = tools.find(candidate => candidate.name === name)
  if (!tool) {
    const available = tools.map(candidate => candidate.name).join(', ')
    return {
      ok: false,
      summary: `No tool called "${name}".`,
      error: `Unknown tool "${name}". Available: ${available}.`,
    }
  }
  try {
    // The `await` matters: returning the bare promise would let a later rejection slip past this
    // `catch`.
    return await tool.run(args, agentToolContext(currentEditorShell()?.connection.orgId ?? null))
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'unknown error'
    // A refusal is already worded for the caller and goes out as it is. Any other error gets the
    // tool's name in front, as in "seek failed: …".
    const text = error instanceof ToolError ? message : `${name} failed: ${message}`
    return { ok: false, summary: text, error: text }
  }
}
