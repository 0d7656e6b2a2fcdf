import type { AgentAnswer, AgentTool } from '../../bridge/agent'
import type { ToolContext } from '../workspace/activeEditor'

export type { ToolContext }

/** As an assistant sent them: a tool reads each one by its reader. */
export type ToolArguments = Record<string, unknown>

type MayWait<T> = T | Promise<T>

/** One thing that an assistant, or the application's own menu, can have the editor do. */
export interface ToolRecord extends Omit<AgentTool, 'readOnly' | 'billed'> {
  /** The project stays as it is. */
  readOnly?: true
  /** Uses the workspace's metered services. */
  billed?: true
  /** Finds out what `run` then needs to know without waiting. It changes nothing. */
  prepare?(args: ToolArguments, context: ToolContext): Promise<void> | undefined
  /**
   * Refuses by `refuseTool`. A tool that never waits is one undo step, and is taken back when it refuses; one that
   * waits makes its changes in one `asOneStep` of its own. Whatever others do meanwhile is theirs to undo.
   */
  run(args: ToolArguments, context: ToolContext): MayWait<AgentAnswer>
}

/** A refusal in words for whoever called the tool. */
export class ToolError extends Error {}

export function refuseTool(message: string): never {
  throw new ToolError(message)
}

/** For the answer of a tool that took something else than it was asked for. */
export const standsInFor = (asked: string, kind: string, taken: string) =>
  `"${asked}" is not a ${kind} here: ${taken} was taken.`

export const toolOk = (summary: string, data?: object): AgentAnswer => ({ ok: true, summary, data })
