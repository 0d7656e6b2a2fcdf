/*
 * Hands tool calls to an editor window and brings the answers back by id. A window's publish
 * replaces the catalogue and puts that window last in the list, and callAgentTool asks the last
 * one still open. The call then waits in a map until an answer, the time limit or the loss of its
 * window ends it, and all these ways meet in #settle.
 */
import type { AgentAnswer, AgentCalls, AgentTool } from '../../bridge/agent'
import type { AppWindow } from '../../platform/types'
import { fieldsOf, isRecord, textOr, type Answers, type Push } from '../calls'

/**
 * The timeout message below names the 30 minutes in words, so both have to change together.
 */
const CALL_TIMEOUT_MS = 30 * 60 * 1000

type OnCatalogue = (tools: AgentTool[], instructions: string) => void

interface PendingCall {
  name: string
  window: AppWindow
  answer: (result: AgentAnswer) => void
  timer: NodeJS.Timeout
}

/** Passes tool calls on to the editor window that published its tools last, of those that are still open. */
export class ToolBridge {
  readonly #push: Push
  readonly #pending = new Map<string, PendingCall>()
  #windows: AppWindow[] = []
  /**
   * One catalogue for all windows, from whichever published last; it stays when that window
   * closes.
   */
  #tools: AgentTool[] = []
  #instructions = ''
  #calls = 0
  #onCatalogue: OnCatalogue | null = null

  constructor(push: Push) {
    this.#push = push
  }

  readonly answers: Answers<Pick<AgentCalls, 'tovu:agent-ready' | 'tovu:agent-result'>> = {
    'tovu:agent-ready': (from, catalogue) => {
      // Also takes the window out of the list, so the push below moves it to the end and leaves no
      // duplicate.
      this.forget(from) // its page was loaded anew
      const { tools, instructions } = fieldsOf(catalogue)
      // What is no list becomes an empty one, and entries that are no records drop out.
      this.#tools = Array.isArray(tools) ? (tools.filter(isRecord) as unknown as AgentTool[]) : []
      this.#instructions = textOr(instructions, '')
      this.#windows.push(from)
      this.#onCatalogue?.(this.#tools, this.#instructions)
      return { ok: true }
    },
    'tovu:agent-result': (_from, answer) => {
      const { id, result } = fieldsOf(answer)
      const call = this.#pending.get(textOr(id, ''))
      // An unknown id is ordinary: the call may have ended by timeout or by forget before its
      // answer came.
      if (!call || !isRecord(result)) return
      this.#settle(textOr(id, ''), call, result as unknown as AgentAnswer)
    },
  }

  get agentReady(): boolean {
    return this.#target !== undefined && this.#tools.length > 0
  }

  get agentTools(): AgentTool[] {
    return this.#tools
  }

  get agentInstructions(): string {
    return this.#instructions
  }

  /** Told of every catalogue from now on, and at once of the one that is known. */
  onAgentCatalogue(listen: OnCatalogue): void {
    // There is room for one listener; a second one takes the place of the first.
    this.#onCatalogue = listen
    if (this.#tools.length > 0) listen(this.#tools, this.#instructions)
  }

  /** Never rejects. */
  callAgentTool(name: string, args: Record<string, unknown>): Promise<AgentAnswer> {
    const target = this.#target
    if (!target) {
      const summary = 'Tovu-Mallo is not running. Ask the user to open it, then try again.'
      return Promise.resolve({ ok: false, summary, error: 'no-window' })
    }
    const id = `call-${++this.#calls}`
    return new Promise(answer => {
      // The timer is unreferenced, so a call still waiting does not keep the process alive.
      const call: PendingCall = {
        name,
        window: target,
        answer,
        timer: setTimeout(() => {
          const summary = `\`${name}\` did not answer within 30 minutes. The editor may be busy or wedged.`
          this.#settle(id, call, { ok: false, summary, error: 'timeout' })
        }, CALL_TIMEOUT_MS).unref(),
      }
      // Stored before the push, so even an answer that arrives during the push finds its call.
      this.#pending.set(id, call)
      this.#push(target, 'tovu:agent-call', { id, name, args })
    })
  }

  /** The window's page is gone, and with it whoever would answer what it was asked. */
  forget(window: AppWindow): void {
    this.#windows = this.#windows.filter(other => other !== window)
    // #settle deletes from this map during the loop, which a Map allows without skipping entries.
    for (const [id, call] of this.#pending) {
      if (call.window !== window) continue
      const summary = `The editor window was closed or started anew before \`${call.name}\` was done. Look at the project before you try again.`
      this.#settle(id, call, { ok: false, summary, error: 'window-closed' })
    }
  }

  get #target(): AppWindow | undefined {
    return this.#windows.findLast(window => !window.closed)
  }

  #settle(id: string, call: PendingCall, result: AgentAnswer): void {
    clearTimeout(call.timer)
    this.#pending.delete(id)
    call.answer(result)
  }
}
