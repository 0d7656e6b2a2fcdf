/*
 * Runs the conversation between the cloud's model and the editor's tools for one animate block.
 * runAnimateGateway starts from the block's transcript, sends it with the offered tools, carries
 * out the calls that come back and sends their results along with the next turn, until
 * animate_reply has delivered an answer. The tools have to be handed in through offerAnimateTools
 * before a run starts. They act on whichever project is open, which is why the run keeps checking
 * that it is still the same one.
 */
import type { AgentAnswer, AgentTool } from '../../../bridge/agent'
import type { CompositionStore } from '../../model/store'
import { ApiHandler } from '../../services/apiHandler'
import { apiPath } from '../../services/apiPath'
import type { ApiResponse } from '../../services/apiResponse'
import { currentEditorShell } from '../../services/editorShell'
import { unwrapped } from '../../services/unwrapped'
import { animateSystemPrompt } from './animatePrompt'
import { BLOCK_GONE } from './renderBlock'

/** The tools by which a model works on a block. They stand above this room, so the page hands them in. */
interface AnimateTools {
  list(): AgentTool[]
  /** Acts on the project that is open. */
  call(name: string, args: Record<string, unknown>): Promise<AgentAnswer>
  isOpen(comp: CompositionStore): boolean
}

/**
 * Shared by all runs. While it is null a run fails at once with BLOCK_GONE.
 */
let tools: AnimateTools | null = null
export const offerAnimateTools = (offered: AnimateTools | null) => void (tools = offered)

type ToolOffer = Pick<AgentTool, 'name' | 'description' | 'inputSchema'>

interface ToolCall {
  id: string
  name: string
  args?: Record<string, unknown>
}

type TurnMessage =
  | { role: 'user'; text: string }
  | { role: 'assistant'; text?: string; toolCalls?: ToolCall[] }
  | { role: 'tool'; toolCallId: string; text: string; images?: string[] }

export interface AnimateTurnRequest {
  clipId: string
  system: string
  messages: TurnMessage[]
  tools: ToolOffer[]
}

export interface AnimateTurnReply {
  text?: string
  toolCalls?: ToolCall[]
}

export const AnimateGatewayApi = {
  turn: (orgId: string, body: AnimateTurnRequest): Promise<ApiResponse<AnimateTurnReply>> =>
    unwrapped(ApiHandler.post(apiPath`/organizations/${orgId}/ai/animate/turn`, body)),
}

const MOST_TURNS = 24
/**
 * Limits only the transcript at the start; what the turns add is sent in full.
 */
const MESSAGES_SENT = 40
const LONGEST_DATA = 4000
const FURTHER_TOOLS = ['describe_clip', 'inspect_media']

/** Lets the cloud's model work until it has answered the person. Fails with a sentence for them. */
export async function runAnimateGateway(
  comp: CompositionStore,
  clipId: string,
  signal: AbortSignal,
): Promise<void> {
  const orgId = currentEditorShell()?.connection.orgId
  if (!orgId) throw new Error('Sign in to use AI Animate.')
  const animate = comp.clipById(clipId)?.animate
  if (!animate || !tools) throw new Error(BLOCK_GONE)
  // Taken out once, so a run keeps the tools it began with even if others are offered meanwhile.
  // Called without their object, they must not rely on "this".
  const { list, call, isOpen } = tools
  const offered = list()
    .filter(({ name }) => name.startsWith('animate_') || FURTHER_TOOLS.includes(name))
    .map(({ name, description, inputSchema }) => ({ name, description, inputSchema }))
  // Events go before the cut, so the 40 places are all left to what the person and the model said.
  const messages: TurnMessage[] = animate.transcript
    .flatMap(({ role, text }) => (role === 'event' ? [] : [{ role, text }]))
    .slice(-MESSAGES_SENT)

  // A name that was not offered is never called, even if the page has such a tool. The model gets
  // a failed answer instead of an error ending the run, and can choose again.
  async function answerOf({ name, args }: ToolCall): Promise<AgentAnswer> {
    if (offered.some(tool => tool.name === name)) return call(name, args ?? {})
    return { ok: false, summary: `No tool called "${name}".` }
  }

  // Repeated after each wait for the gateway and before each tool call, since the person may stop
  // the run or open another project in between.
  function checkGoesOn(): void {
    signal.throwIfAborted()
    if (!isOpen(comp)) throw new Error(BLOCK_GONE) // a copy of the project has blocks of the same ids
  }

  for (let turn = 0; turn < MOST_TURNS; turn++) {
    checkGoesOn()
    const system = animateSystemPrompt()
    const { data, error } = await AnimateGatewayApi.turn(orgId, { clipId, system, messages, tools: offered })
    if (!data) throw new Error(error || 'The AI gateway did not answer.')
    checkGoesOn()
    const { text, toolCalls = [] } = data
    // Text alone is the final answer and is delivered on the model's behalf. Text beside tool
    // calls only joins the messages.
    if (text && toolCalls.length === 0) {
      const delivered = await call('animate_reply', { clip_id: clipId, text })
      if (!delivered.ok) throw new Error(delivered.summary)
      return
    }
    // Goes in before the results, which refer to its calls by id.
    messages.push({ role: 'assistant', text, toolCalls })
    for (const asked of toolCalls) {
      checkGoesOn()
      const answer = await answerOf(asked)
      messages.push(toolMessage(asked.id, answer))
      // A delivered reply ends the run, and calls listed after it are dropped. A failed one goes
      // back to the model as a result.
      if (asked.name === 'animate_reply' && answer.ok) return
    }
  }
  throw new Error('The model kept working without answering. Try asking again, more specifically.')
}

/** What the model reads of an answer: a picture as such, else the facts as far as they are short. */
function toolMessage(toolCallId: string, answer: AgentAnswer): TurnMessage {
  const { summary } = answer
  const data = answer.ok ? (answer.data as { dataUrl?: unknown } | undefined) : undefined
  const { dataUrl } = data ?? {}
  if (typeof dataUrl === 'string' && dataUrl.startsWith('data:')) {
    // The image is sent without its prefix: "data:image/png;base64,AAAA" becomes "AAAA".
    return { role: 'tool', toolCallId, text: summary, images: [dataUrl.slice(dataUrl.indexOf(',') + 1)] }
  }
  // Cut by characters, so long data may end in the middle of its JSON. A failed answer brings its
  // summary alone.
  const facts = data ? `\n${JSON.stringify(data).slice(0, LONGEST_DATA)}` : ''
  return { role: 'tool', toolCallId, text: summary + facts }
}
