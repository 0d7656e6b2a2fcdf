import type { AgentAnswer, AgentTool } from '../../bridge/agent'

/** One thing that an assistant, or the application's own menu, can have the editor do. */
export interface ToolRecord extends AgentTool {
  run(args: Record<string, unknown>): Promise<AgentAnswer>
}

const tools = new Map<string, ToolRecord>()

export function registerTool(tool: ToolRecord): void {
  tools.set(tool.name, tool)
}

/** The catalogue to publish, in the order of registration. */
export function listAgentTools(options: { animate: boolean }): AgentTool[] {
  return [...tools.values()]
    .filter(tool => options.animate || !tool.name.startsWith('animate_'))
    .map(({ run: _, ...record }) => record)
}

export function agentInstructionsFor(_options: { animate: boolean }): string {
  return ''
}

/** Runs a tool. It answers also when the tool fails. */
export async function callAgentTool(name: string, args: Record<string, unknown> = {}): Promise<AgentAnswer> {
  const tool = tools.get(name)
  if (!tool) {
    const available = [...tools.keys()].join(', ')
    return {
      ok: false,
      summary: `No tool called "${name}".`,
      error: `Unknown tool "${name}". Available: ${available}.`,
    }
  }
  try {
    return await tool.run(args)
  } catch (error) {
    const text = `${name} failed: ${error instanceof Error ? error.message : String(error)}`
    return { ok: false, summary: text, error: text }
  }
}
