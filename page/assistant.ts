import type { TovuShell } from '../bridge/tovuShell'
import { callAgentTool } from '../editor/agent/callAgentTool'
import { agentInstructionsFor, listAgentTools } from '../editor/agent/catalogue'
import { offerAnimateTools } from '../editor/render/animate/animateGateway'
import { isOpenStore } from '../editor/workspace/activeEditor'
import type { AppMenu } from './appMenu'

/** Tells the shell which tools an assistant may call in this window. */
export async function publishTools(shell: TovuShell): Promise<void> {
  const withAnimate = { animate: true }
  await shell.agent.ready({
    tools: listAgentTools(withAnimate),
    instructions: agentInstructionsFor(withAnimate),
  })
}

/** Runs every tool call that the shell passes on, and File > Save, which is one of the tools. */
export function answerToolCalls(shell: TovuShell, menu: AppMenu): void {
  offerAnimateTools({
    list: () => listAgentTools({ animate: true }),
    call: callAgentTool,
    isOpen: isOpenStore,
  })
  menu.onSave(() => void callAgentTool('save_project'))
  shell.agent.onCall(async ({ id, name, args }) => {
    const answer = await callAgentTool(name, args).catch((error: unknown) => ({
      ok: false as const,
      summary: `${name} failed unexpectedly: ${messageOf(error)}`,
    }))
    try {
      shell.agent.reply(id, answer)
    } catch (error) {
      const summary = `${name} finished, but its answer could not be sent back: ${messageOf(error)}`
      shell.agent.reply(id, { ok: false, summary })
    }
  })
}

function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'unknown error'
}
