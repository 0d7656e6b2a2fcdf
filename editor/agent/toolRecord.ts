import type { AgentAnswer, AgentTool } from '../../bridge/agent'
import type { ToolContext } from '../workspace/activeEditor'

/** One thing that an assistant, or the application's own menu, can have the editor do. */
export interface ToolRecord extends AgentTool {
  /** Refuses with a `ToolError`. */
  run(args: Record<string, unknown>, context: ToolContext): Promise<AgentAnswer>
}

/** A refusal in words for whoever called the tool. */
export class ToolError extends Error {}
