/*
 * Calls tools by name as an assistant would and checks what holds for all of them: unique names,
 * closed argument schemas, one history step per call, no trace of a failed call, and answers made
 * of plain data. The widest test gives nonsense to each tool whose `run` is not an async function
 * and looks at the project after every call. `agentEditor` supplies the project and the `call`
 * that most tests use.
 */
import { expect, test, vi } from 'vitest'
import { timecode } from '../model/time'
import { agentActivity } from '../workspace/activeEditor'
import { callAgentTool, shapeToolAnswer } from './callAgentTool'
import { AGENT_TOOLS } from './catalogue'
import { agentEditor } from './testing/agentEditor'

// No picture answers here.
vi.mock(import('../render/capture/pictureAspect'), () => ({
  pictureAspect: () => Promise.resolve(undefined),
}))

test('every tool has its own name and tells which arguments it takes', () => {
  const names = AGENT_TOOLS.map(({ name }) => name)
  expect(new Set(names).size).toBe(names.length)
  expect(names.filter(name => name.startsWith('list_')).every(name => isReadOnly(name))).toBe(true)
  for (const { inputSchema } of AGENT_TOOLS) {
    const { properties, required = [] } = inputSchema as { properties: object; required?: string[] }
    // A required argument missing from the properties could not be sent at all, as other names are
    // not allowed.
    expect(Object.keys(properties)).toEqual(expect.arrayContaining(required))
    expect(inputSchema.additionalProperties).toBe(false)
  }
})

const isReadOnly = (name: string) => AGENT_TOOLS.find(tool => tool.name === name)?.readOnly === true

test('one call is one step of the history, however much it changes', async () => {
  const { comp, call } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 5000 }])
  const before = comp.snapshotForSave()
  // Fills the history past its limit, so that the undos below are tested while old steps fall out
  // of it.
  for (let edit = 0; edit < 105; edit++) comp.updateClip('M1', { label: `${edit}` }) // more than undo keeps
  const full = comp.snapshotForSave()
  // Four properties change in this call, yet one undo has to take them all back.
  await call('set_clip_properties', { clip_id: 'M1', volume: 0.5, speed: 2, opacity: 0.4, label: 'Fast' })
  await call('set_clip_transform', { clip_id: 'M1', scale: 2 })
  comp.undo()
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(full)
  expect(full).not.toEqual(before)
})

test('a call that fails half-way leaves no trace', async () => {
  const { comp, call } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 5000 }])
  const before = comp.snapshotForSave()
  expect(await call('set_clip_fx', { clip_id: 'M1', in: 'fade', out: 'spin' })).toMatchObject({ ok: false })
  // A failed call may not leave an empty step behind either, hence the look at `canUndo`.
  expect([comp.snapshotForSave(), comp.canUndo]).toEqual([before, false])
})

test('the person sees what was done and what failed, but not what was only read', async () => {
  const { call } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 5000 }])
  await call('describe_project')
  await call('remove_clip', { clip_id: 'M1' })
  await call('describe_clip', { clip_id: 'M1' })
  await call('no_such_tool')
  // Failures are told even for a tool that only reads. The successful read is left out, and so is
  // the unknown tool, which is answered before anything is recorded.
  expect(agentActivity.value.map(({ summary, ok }) => [summary, ok])).toEqual([
    ['Removed "M1".', true],
    ['No clip with id M1.', false],
  ])
})

test('an unknown tool is answered with the names of those there are', async () => {
  const answer = await callAgentTool('Get_Editor_State')
  expect(answer.summary).toBe('No tool called "Get_Editor_State".')
  // On success this would be `true` and the check would fail; otherwise it is the error text.
  expect(answer.ok || answer.error).toContain('Available: get_editor_state, describe_project, ')
})

test('facts that are no plain data cost an answer its facts, not its success', () => {
  const data: Record<string, unknown> = { size: NaN }
  expect(shapeToolAnswer({ ok: true, summary: 'Done.', data })).toMatchObject({ data: { size: null } })
  // Now the object contains itself, which `JSON.stringify` refuses to write.
  data.self = data
  const answer = shapeToolAnswer({ ok: true, summary: 'Done.', data })
  expect([answer.ok, 'data' in answer]).toEqual([true, false])
  expect(answer.summary).toMatch(/^Done\. \(the details could not be serialised: /)
})

/** What an assistant may send by mistake, for every argument of every tool. */
const NONSENSE = [NaN, Infinity, 1e18, -1e18, 8e7, -8e7, 0.1, 'x'.repeat(100_000), '', null, {}, [{}], true]

test.each(NONSENSE.map(value => ({ value, name: JSON.stringify(value)?.slice(0, 12) })))(
  'no tool breaks the project when it is given $name for everything',
  async ({ value }) => {
    const { comp, call } = agentEditor([
      { id: 'M1', startMs: 0, durationMs: 5000 },
      { id: 'T1', startMs: 0, durationMs: 3000 },
      { id: 'A1', startMs: 0, durationMs: 5000 },
    ])
    const before = comp.snapshotForSave()
    for (const { name, inputSchema } of AGENT_TOOLS) {
      if (OUTSIDE.includes(name)) continue
      const keys = Object.keys(inputSchema.properties as object)
      // With the two real clips a call gets past the lookup of the clip, so the other arguments
      // are put to the test; the third round gives nonsense as the id too.
      for (const clipId of ['M1', 'T1', value]) {
        const args = Object.fromEntries(keys.map(key => [key, key === 'clip_id' ? clipId : value]))
        const answer = await call(name, args)
        // These words mark an unexpected error. A plain refusal is fine here.
        expect(answer.summary, `${name} ${clipId}`).not.toMatch(/ failed: /)
        expect(comp.durationMs).toBeLessThan(1e8)
        expectSound(comp.snapshotForSave())
        // Taking back all steps also gives the next call the same starting point.
        while (comp.canUndo) comp.undo()
        expect(comp.snapshotForSave()).toEqual(before)
      }
    }
  },
)

/** They wait for the cloud, a stage or another project. */
const OUTSIDE = AGENT_TOOLS.filter(({ run }) => run.constructor.name === 'AsyncFunction').map(
  ({ name }) => name,
)

/** Every number that would be saved is one. */
function expectSound(saved: unknown): void {
  // NaN and Infinity would turn into null when written as JSON.
  if (typeof saved === 'number') expect(Number.isFinite(saved)).toBe(true)
  else if (typeof saved === 'object' && saved !== null) Object.values(saved).forEach(expectSound)
}

// Rounding carries over into the minutes: 59,960 ms reads 1:00.0 and not 0:60.0. Times below zero
// read as zero.
test.each([
  [-5, '0:00.0'],
  [59_960, '1:00.0'],
  [61_234, '1:01.2'],
  [725_000, '12:05.0'],
])('%d ms reads %s', (ms, text) => expect(timecode(ms)).toBe(text))
