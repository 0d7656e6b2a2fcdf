/*
 * Checks which project the assistant's tools can reach while editors open, close and replace one
 * another, and how recorded actions keep the assistant busy. The editors come from a real
 * registration, and the tests then look at the stores themselves. All tests share the module's
 * single open editor and its activity list, so the last one resets both before it counts ids.
 */
import { expect, test, vi } from 'vitest'
import {
  AGENT_IDLE_MS,
  agentActivity,
  agentBusy,
  agentEditorReady,
  agentToolContext,
  ProjectLeftError,
  recordAgentActivity,
  registerEditorAgent,
  resetAgentState,
} from './activeEditor'
import { editorWith, fakeTimers } from './testing/openEditor'

function open() {
  const { comp, editor } = editorWith()
  return { comp, close: registerEditorAgent({ comp, playback: editor.playback, stage: () => null }) }
}

test('the newest editor is the open one, and ends when it closes', () => {
  const [first, second] = [open(), open()]
  // Closing the older editor must not clear the newer one's place, so the resize below still
  // arrives, and at the second store alone.
  first.close()
  agentToolContext('org').comp?.setProjectSize(300, 200)
  expect([first.comp.composition.width, second.comp.composition.width]).toEqual([1920, 300])
  second.close()
  const { comp, orgId } = agentToolContext('org')
  expect([agentEditorReady.value, comp, orgId]).toEqual([false, null, 'org'])
})

test('a call reaches only the project that it began with, until it follows another', () => {
  const first = open()
  const context = agentToolContext('org')
  const kept = context.comp
  const second = open()
  const before = [first, second].map(({ comp }) => comp.snapshotForSave())
  // Each reach is wrapped in a function, so that the getter or the kept store throws inside
  // `expect`.
  for (const reach of [
    () => kept?.setProjectSize(300, 200),
    () => kept && (kept.selectedClipId = null),
    () => context.comp,
    () => context.playback,
    () => context.addMedia({ orgFileId: 'f', srcUrl: '', mimeType: 'video/mp4' }),
  ])
    expect(reach).toThrow(ProjectLeftError)
  expect([first, second].map(({ comp }) => comp.snapshotForSave())).toEqual(before)

  context.followOpenProject()
  context.comp?.setProjectSize(300, 200)
  expect(second.comp.composition.width).toBe(300)
  // Following moves the context alone. The kept store stays bound to the first registration.
  expect(() => kept?.durationMs).toThrow(ProjectLeftError)
})

test('the last 40 actions are kept, and the assistant is busy until a while after them', async () => {
  fakeTimers()
  resetAgentState()
  for (let action = 0; action < 41; action++) recordAgentActivity('split', 'Split', true)
  // Ids run from 1 to 41, and the 41st entry pushes out id 1, which leaves 2 to 41.
  expect(agentActivity.value.map(({ id }) => id)).toEqual(Array.from({ length: 40 }, (_, i) => i + 2))
  vi.advanceTimersByTime(AGENT_IDLE_MS - 1)
  recordAgentActivity('split', 'Split', true)
  vi.advanceTimersByTime(AGENT_IDLE_MS - 1)
  // 4998 ms have passed since the first actions, but the later one restarted the 2500 ms.
  expect(agentBusy.value).toBe(true)
  vi.advanceTimersByTime(1)
  expect(agentBusy.value).toBe(false)
})
