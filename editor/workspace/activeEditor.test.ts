import { expect, test, vi } from 'vitest'
import {
  AGENT_IDLE_MS,
  agentActivity,
  agentBusy,
  agentEditorReady,
  agentToolContext,
  recordAgentActivity,
  registerEditorAgent,
  resetAgentState,
} from './activeEditor'
import { editorWith, fakeTimers } from './testing/openEditor'

test('the newest editor is the open one, and a context follows it', () => {
  const context = agentToolContext('org')
  const session = () => {
    const { comp, editor } = editorWith()
    return { comp, playback: editor.playback, stage: () => null }
  }
  const [first, second] = [session(), session()]
  const closeFirst = registerEditorAgent(first)
  expect(context.comp).toBe(first.comp)
  const closeSecond = registerEditorAgent(second)
  closeFirst()
  expect(context.comp).toBe(second.comp)
  closeSecond()
  expect([agentEditorReady.value, context.comp, context.orgId]).toEqual([false, null, 'org'])
})

test('the last 40 actions are kept, and the assistant is busy until a while after them', async () => {
  fakeTimers()
  resetAgentState()
  for (let action = 0; action < 41; action++) recordAgentActivity('split', 'Split', true)
  expect(agentActivity.value.map(({ id }) => id)).toEqual(Array.from({ length: 40 }, (_, i) => i + 2))
  vi.advanceTimersByTime(AGENT_IDLE_MS - 1)
  recordAgentActivity('split', 'Split', true)
  vi.advanceTimersByTime(AGENT_IDLE_MS - 1)
  expect(agentBusy.value).toBe(true)
  vi.advanceTimersByTime(1)
  expect(agentBusy.value).toBe(false)
})
