/*
 * Carries a person's message about an animation block to whichever brain is chosen and keeps track
 * of which blocks still wait. A sent message is stored, the block is marked as thinking and
 * pending, and then the turn goes to a gateway run in this page or to the channel of the editor
 * shell. Neither path clears the pending mark when it succeeds; a delivered reply, a stop or a
 * failure does that. All of them settle the status through the same helper, so a render that runs
 * at the same time keeps its own status.
 */
import { reactive } from 'vue'
import { countText } from '../../model/countText'
import type { CompositionStore } from '../../model/store'
import { currentEditorShell } from '../../services/editorShell'
import { messageOf } from '../../services/messageOf'
import { animateBrain, ANIMATE_CHANNEL_COMMAND } from './animateBrain'
import { runAnimateGateway } from './animateGateway'
import { BLOCK_GONE } from './renderBlock'

/** A message of the person and all that follows from it, up to the answer. */
type AnimateTurnOutcome = { ok: true } | { ok: false; error: string }

/** Blocks that wait for an answer. */
const pending = reactive(new Set<string>())
/** Turns that the page itself runs, each with the end that a person can put to it. */
const gatewayRuns = new Map<string, AbortController>()

export const isAnimateThinking = (clipId: string) => pending.has(clipId)

export function addAnimateEvent(comp: CompositionStore, clipId: string, text: string, error = false): void {
  comp.addAnimateMessage(clipId, { role: 'event', text, error })
}

/**
 * On the channel path, ok means that somebody was listening when the message was pushed, not that
 * an answer exists. Refusals for a missing block or blank text come before anything is stored.
 */
export async function sendAnimateMessage(
  comp: CompositionStore,
  clipId: string,
  message: string,
): Promise<AnimateTurnOutcome> {
  if (!comp.clipById(clipId)?.animate) return { ok: false, error: BLOCK_GONE }
  const text = message.trim()
  if (!text) return { ok: false, error: 'Say what you want animated.' }
  comp.addAnimateMessage(clipId, { role: 'user', text })
  comp.updateAnimate(clipId, { status: 'thinking', error: null })
  pending.add(clipId)
  // The gateway run gets no text, only the store and the block's id, so the message has to be
  // stored before this point.
  return animateBrain.value === 'gateway' ? thinkOnGateway(comp, clipId) : pushToChannel(comp, clipId, text)
}

/** Hands an answer to the person. False when the block is gone. */
export function deliverAnimateReply(comp: CompositionStore, clipId: string, text: string): boolean {
  if (!comp.clipById(clipId)?.animate) return false
  comp.addAnimateMessage(clipId, { role: 'assistant', text: text.trim() })
  pending.delete(clipId)
  stopThinking(comp, clipId)
  return true
}

export function stopAnimateTurn(comp: CompositionStore, clipId: string): void {
  // Aborting makes the run end as 'cancelled' in thinkOnGateway, which writes no failure of its
  // own, so the event below is the one trace of the stop.
  gatewayRuns.get(clipId)?.abort()
  // When nothing was pending, for instance because the reply came first, no event is written.
  if (!pending.delete(clipId)) return
  stopThinking(comp, clipId)
  addAnimateEvent(comp, clipId, 'Stopped waiting.')
}

/** A render that was begun meanwhile goes on. */
function stopThinking(comp: CompositionStore, clipId: string): void {
  const animate = comp.clipById(clipId)?.animate
  if (animate?.status === 'thinking') comp.updateAnimate(clipId, { status: animate.html ? 'ready' : 'empty' })
}

function failTurn(comp: CompositionStore, clipId: string, error: string): AnimateTurnOutcome {
  pending.delete(clipId)
  addAnimateEvent(comp, clipId, error, true)
  stopThinking(comp, clipId)
  // Written apart from the status, since stopThinking changes nothing while a render is running
  // but the error must show either way.
  comp.updateAnimate(clipId, { error })
  return { ok: false, error }
}

async function thinkOnGateway(comp: CompositionStore, clipId: string): Promise<AnimateTurnOutcome> {
  const run = new AbortController()
  gatewayRuns.set(clipId, run)
  try {
    await runAnimateGateway(comp, clipId, run.signal)
    return { ok: true }
  } catch (error) {
    if (run.signal.aborted) return { ok: false, error: 'cancelled' }
    return failTurn(comp, clipId, messageOf(error, 'The AI gateway failed.'))
  } finally {
    // A newer turn of the same block may have put its own controller here; removing that one would
    // leave the newer run impossible to stop.
    if (gatewayRuns.get(clipId) === run) gatewayRuns.delete(clipId)
  }
}

async function pushToChannel(
  comp: CompositionStore,
  clipId: string,
  text: string,
): Promise<AnimateTurnOutcome> {
  const channel = currentEditorShell()?.animateChannel
  const clip = comp.clipById(clipId)
  if (!channel || !clip?.animate) return failTurn(comp, clipId, 'This build has no channel to Claude Code.')
  const { width, height, assets } = clip.animate
  const seconds = (clip.durationMs / 1000).toFixed(1)
  const note = `(AI Animate block ${clipId}: ${width}×${height}, ${seconds} s, ${countText(assets.length, 'asset')}. Read it with animate_list, answer with animate_reply.)`
  const chatId = `animate:${clipId}`
  try {
    const { listeners } = await channel.push({
      clipId,
      chatId,
      text: `${text}\n\n${note}`,
      meta: { clip_id: clipId, chat_id: chatId },
    })
    // The block stays pending from here until a reply is delivered or the person stops waiting.
    if (listeners > 0) return { ok: true }
  } catch (error) {
    return failTurn(comp, clipId, messageOf(error, 'The message could not be delivered.'))
  }
  // The push itself went through, but with zero listeners no answer could come, so the turn fails
  // at once instead of waiting.
  const advice = ['Nothing is listening. Start Claude Code with', ANIMATE_CHANNEL_COMMAND, 'and send again.']
  return failTurn(comp, clipId, advice.join('\n'))
}
