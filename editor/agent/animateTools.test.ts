// @vitest-environment node
import { beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { AnimateFrameResult, AnimateRenderRequest, AnimateRenderResult } from '../../bridge/animate'
import { compWith } from '../model/testing/sampleComp'
import { offerAnimateTools, type AnimateTurnReply } from '../render/animate/animateGateway'
import { isAnimateThinking, sendAnimateMessage, stopAnimateTurn } from '../render/animate/animateTurns'
import type { EditorShell } from '../services/editorShell'
import { startApiServer } from '../services/testing/apiServer'
import { isOpenStore, registerEditorAgent } from '../workspace/activeEditor'
import { callAgentTool } from './callAgentTool'
import { listAgentTools } from './catalogue'
import { agentEditor } from './testing/agentEditor'

const brain = ref<'gateway' | 'channel'>('channel')
vi.mock(import('../render/animate/animateBrain'), async original => ({
  ...(await original()),
  // A getter, because vi.mock is hoisted above the declaration of brain: the ref may be read only
  // on access, when it exists.
  get animateBrain() {
    return brain as never
  },
}))
beforeEach(() => {
  brain.value = 'channel'
  // Connects the turns to the real tool catalogue and the real calls, so these tests run through
  // both.
  offerAnimateTools({
    list: () => listAgentTools({ animate: true }),
    call: callAgentTool,
    isOpen: isOpenStore,
  })
})

const PNG = 'data:image/png;base64,AAAA'
const footage: AnimateRenderResult = {
  ok: true,
  file: { id: 'f1', name: 'a.webm', sizeBytes: 1, mimeType: 'video/webm', url: 'tovu-local://f1' },
  durationMs: 5000,
  width: 1920,
  height: 1080,
  frames: 150,
  alpha: true,
}

/** An editor with an animation in it, and an engine that answers without drawing. */
async function withBlock(shell: Partial<EditorShell> = {}) {
  // The label "My Logo.png" matters: the token "my-logo" is made from it further down.
  const editor = agentEditor(
    [{ id: 'M1', startMs: 0, durationMs: 3000, mimeType: 'image/png', label: 'My Logo.png' }],
    {},
    {
      capabilities: { animate: true },
      // Both engine calls answer at once with fixed results; a test replaces one by passing its
      // own in shell.
      animationFrame: async (): Promise<AnimateFrameResult> => ({ ok: true, dataUrl: PNG }),
      renderAnimation: async () => footage,
      ...shell,
    },
  )
  // Asks for 90 seconds on purpose, more than a block may last.
  const { clipId } = (await editor.facts('animate_create', { duration_ms: 90_000 })) as { clipId: string }
  const { animate } = editor.clip(clipId)
  if (!animate) throw new Error('No block')
  // Reads the transcript anew at each call, since it grows during a test.
  const said = () => editor.clip(clipId).animate?.transcript.map(({ role, text }) => `${role}: ${text}`)
  return { ...editor, clipId, said, block: () => editor.clip(clipId) }
}

test('an assistant writes an animation with the project’s own picture, looks at it and renders it', async () => {
  const asked: AnimateRenderRequest[] = []
  const {
    clipId: clip_id,
    facts,
    says,
    block,
    comp,
  } = await withBlock({
    renderAnimation: async request => {
      asked.push(request)
      return footage
    },
  })
  // The 90 000 ms asked for were cut to 60 000.
  expect(block()).toMatchObject({ durationMs: 60_000, sourceType: 'animate' })
  expect(block().trackId).not.toBe('M')

  // Neither token is attached yet, so the refusal has to name both.
  const html = '<img src="asset:my-logo"><img src="asset:logo">'
  expect(await says('animate_set_html', { clip_id, html })).toBe(
    'The html uses asset:my-logo, asset:logo but the block has no such asset. Attached: none.',
  )
  const media_id = 'file-M1'
  expect(await facts('animate_attach_asset', { clip_id, media_id })).toMatchObject({ use: 'asset:my-logo' })
  // Attaching the same picture again gives the same token, not a second one.
  expect(await facts('animate_attach_asset', { clip_id, media_id })).toMatchObject({ token: 'my-logo' })
  await facts('animate_set_html', { clip_id, html: '<img src="asset:my-logo">', duration_ms: 5000 })
  // Without a given time the preview looks at the middle: 2500 of 5000 ms.
  expect(await facts('animate_preview', { clip_id })).toMatchObject({ dataUrl: PNG, atMs: 2500 })
  expect(await says('animate_list', { clip_id })).toBe('1 AI Animate block. Brain: channel.')

  expect(await says('animate_render', { clip_id })).toBe(
    `Rendered ${clip_id}: 5.0 s, 150 frames, with transparency. It is footage on the timeline now; check it with \`capture_frame\`.`,
  )
  expect(asked[0]).toMatchObject({ clipId: clip_id, durationMs: 5000, assets: [{ token: 'my-logo' }] })
  // The html keeps "asset:my-logo", while the document for the engine has it rewritten to a
  // relative path.
  expect(asked[0]?.document).toContain('<img src="asset/my-logo">')
  expect(block()).toMatchObject({ sourceType: 'file', orgFileId: 'local:f1', alphaVideo: true })
  // One undo takes the footage away and brings back the animation, ready to be rendered again.
  comp.undo()
  expect(block()).toMatchObject({ sourceType: 'animate', animate: { status: 'ready' } })
})

test('media that only the page holds is lent to the animation', async () => {
  const asked: AnimateRenderRequest[] = []
  const {
    clipId: clip_id,
    facts,
    comp,
  } = await withBlock({
    // Puts the size of the data into the address, which lets the assertion prove that the content
    // itself arrived.
    lendToAnimations: async ({ data, name }) => ({
      id: 'lent',
      name,
      sizeBytes: data.length,
      mimeType: 'image/png',
      url: `tovu-local://lent-${data.length}`,
    }),
    renderAnimation: async request => {
      asked.push(request)
      return footage
    },
  })
  // Replaces the source by a blob address, which exists only inside the page and so has to be
  // lent.
  comp.restoreSource('file-M1', URL.createObjectURL(new Blob(['picture'])))
  await facts('animate_attach_asset', { clip_id, media_id: 'file-M1', token: 'logo' })
  await facts('animate_set_html', { clip_id, html: '<img src="asset:logo">' })
  await facts('animate_render', { clip_id })
  // "picture" has 7 bytes, hence the 7 at the end. The token given by hand is used instead of one
  // made from the name.
  expect(asked[0]?.assets).toMatchObject([{ token: 'logo', url: 'tovu-local://lent-7' }])
})

test('what cannot be done is refused with a way on', async () => {
  const {
    clipId: clip_id,
    says,
    block,
  } = await withBlock({
    renderAnimation: async () => ({ ok: false, error: 'The disk is full.' }),
  })
  // M1 is the plain picture clip, so the tool has to refuse it by its kind.
  expect(await says('animate_render', { clip_id: 'M1' })).toContain('Clip M1 is not an AI Animate block.')
  expect(await says('animate_render', { clip_id })).toContain('call animate_set_html first')
  await says('animate_set_html', { clip_id, html: '<b>' })
  expect(await says('animate_render', { clip_id })).toBe('The disk is full.')
  // A failed render keeps the html and the ready status, so it can be tried again; the error
  // stands both on the block and in the transcript.
  expect(block().animate).toMatchObject({ status: 'ready', error: 'The disk is full.', html: '<b>' })
  expect(block().animate?.transcript.at(-1)).toMatchObject({
    text: 'Render failed: The disk is full.',
    error: true,
  })
  expect(await says('animate_reply', { clip_id, text: '  ' })).toBe('Say something.')
  // One character more than the 4000 that are allowed.
  expect(await says('animate_reply', { clip_id, text: 'x'.repeat(4001) })).toContain('under 4000')
})

test('html that is rewritten while it renders counts as changed since', async () => {
  const {
    clipId: clip_id,
    facts,
    block,
  } = await withBlock({
    renderAnimation: async () => {
      // Rewrites the html while the render is still waiting for its result.
      await callAgentTool('animate_set_html', { clip_id, html: '<b>New</b>' })
      return footage
    },
  })
  await facts('animate_set_html', { clip_id, html: '<b>Old</b>' })
  await facts('animate_render', { clip_id })
  // The render records the html it began with, so the difference between the two fields shows the
  // later change.
  expect(block().animate).toMatchObject({ html: '<b>New</b>', renderedHtml: '<b>Old</b>' })
})

test('a message goes to whoever listens, and the block waits for the answer', async () => {
  const sent: unknown[] = []
  // Read at each push, so setting it to 0 further down makes the same channel deaf.
  let listeners = 1
  const { clipId, comp, said, facts, block } = await withBlock({
    animateChannel: {
      push: async message => {
        sent.push(message)
        return { listeners }
      },
      listeners: async () => listeners,
      onListeners: () => () => {},
    },
  })
  // The blank message never reaches the channel: the list checked below holds just one entry.
  expect(await sendAnimateMessage(comp, clipId, ' ')).toMatchObject({ error: 'Say what you want animated.' })
  expect(await sendAnimateMessage(comp, clipId, 'A title')).toEqual({ ok: true })
  // The text carries a description of the block along, with the shortened length of 60.0 s.
  expect(sent).toMatchObject([
    { clipId, text: expect.stringMatching(/^A title\n\n\(AI Animate block .*60\.0 s, 0 assets/) },
  ])
  // Delivery does not end the turn; the block goes on thinking until animate_reply is called.
  expect([isAnimateThinking(clipId), block().animate?.status]).toEqual([true, 'thinking'])
  await facts('animate_reply', { clip_id: clipId, text: 'Which colour?' })
  // Back to "empty" and not "ready", as a question was answered but no html was written.
  expect([isAnimateThinking(clipId), block().animate?.status]).toEqual([false, 'empty'])

  listeners = 0
  await sendAnimateMessage(comp, clipId, 'Blue')
  // With nobody listening the turn ends at once, and the transcript tells how to start a listener.
  expect(said()?.at(-1)).toMatch(
    /^event: Nothing is listening\. Start Claude Code with\nclaude .*\nand send again\.$/,
  )
  expect(isAnimateThinking(clipId)).toBe(false)
})

/** A gateway whose model answers these, one after another. */
async function withGateway(...replies: AnimateTurnReply[]) {
  brain.value = 'gateway'
  // Each request takes the next reply; when none are left the server answers 501, which ends a
  // turn as a failure.
  const { apiBase, requests } = await startApiServer(() => {
    const reply = replies.shift()
    return reply
      ? { body: { data: reply } }
      : { status: 501, body: { error: 'AI Animate needs Tovu Cloud.' } }
  })
  const editor = await withBlock({ connection: { apiBase, orgId: 'org' } })
  // The bodies of the requests in the order they came, each with the whole conversation so far.
  return { ...editor, sent: () => requests.map(({ body = '' }) => JSON.parse(body)) }
}

test('the cloud’s model works with the tools until it has answered', async () => {
  const {
    clipId: clip_id,
    comp,
    said,
    sent,
    block,
  } = await withGateway(
    {
      toolCalls: [
        { id: '1', name: 'save_project' },
        { id: '2', name: 'animate_list' },
      ],
    },
    {},
  )
  await sendAnimateMessage(comp, clip_id, 'A title')
  // Two prepared replies make three requests: the tool calls, the empty reply, and the one that
  // meets the 501.
  const [first, second, third] = sent()
  expect(first.messages).toEqual([{ role: 'user', text: 'A title' }])
  expect(first.tools.map(({ name }: { name: string }) => name)).toEqual(
    expect.arrayContaining(['animate_set_html', 'describe_clip', 'inspect_media']),
  )
  // The model is offered a limited set of nine tools, so a call to save_project finds no tool.
  expect(first.tools).toHaveLength(9)
  // Skips the person's message and the model's own turn. Each result is tied to its call by id,
  // and an unknown tool becomes an answer to the model instead of ending the turn.
  expect(second.messages.slice(2)).toMatchObject([
    { role: 'tool', toolCallId: '1', text: 'No tool called "save_project".' },
    { role: 'tool', toolCallId: '2', text: expect.stringMatching(/^1 AI Animate block.*\n\{"blocks"/) },
  ])
  // Four messages were there after the tool results; the empty reply adds one.
  expect(third.messages).toHaveLength(5)
  expect(said()?.at(-1)).toBe('event: AI Animate needs Tovu Cloud.')
  expect(block().animate).toMatchObject({ status: 'empty', error: 'AI Animate needs Tovu Cloud.' })
})

test('its final words reach the person; words that are refused end the turn as a failure', async () => {
  // The spaces around "Done." are trimmed, and the second reply is one character over the limit.
  const { clipId, comp, said } = await withGateway({ text: ' Done. ' }, { text: 'x'.repeat(4001) })
  expect(await sendAnimateMessage(comp, clipId, 'A title')).toEqual({ ok: true })
  expect(said()).toEqual(['user: A title', 'assistant: Done.'])
  // The refused words are not shown; the transcript gets the reason as an event and the block
  // stops thinking.
  expect(await sendAnimateMessage(comp, clipId, 'Longer')).toMatchObject({ ok: false })
  expect([isAnimateThinking(clipId), said()?.at(-1)]).toEqual([
    false,
    'event: Keep the reply under 4000 characters.',
  ])
})

test('a turn that is stopped does nothing more', async () => {
  // Empty replies do not finish a turn, so five of them would keep it going if stopping had no
  // effect.
  const { clipId, comp, said, sent } = await withGateway(...Array(5).fill({}))
  // Not awaited, so that the stop comes while the turn is still running.
  const turn = sendAnimateMessage(comp, clipId, 'A title')
  stopAnimateTurn(comp, clipId)
  expect(await turn).toEqual({ ok: false, error: 'cancelled' })
  // One request may already be on its way when the stop comes; a second must not follow.
  expect(sent().length).toBeLessThan(2)
  expect(said()).toEqual(['user: A title', 'event: Stopped waiting.'])
})

test('a turn ends with its project, and touches no copy of that', async () => {
  // The arguments are filled in below, because the clip's id is known only once the gateway's
  // editor exists. The reply holds this same object and is sent later, so it carries them.
  const html = { id: '1', name: 'animate_set_html', args: {} as Record<string, unknown> }
  const { clipId, comp, playback, sent } = await withGateway({ toolCalls: [html] }, {})
  html.args = { clip_id: clipId, html: '<b>Late</b>' }
  const turn = sendAnimateMessage(comp, clipId, 'A title')
  // The copy has a block with the same id, so a late tool call could find it by id alone.
  const copy = compWith([])
  copy.loadComposition(comp.snapshotForSave().composition)
  // Makes the copy the open project while the turn of the first one still waits for the model.
  registerEditorAgent({ comp: copy, playback, stage: () => null })
  expect(await turn).toEqual({ ok: false, error: 'That block is gone.' })
  // The copy's html stays empty and no second request is sent, so the late call changed nothing.
  expect([copy.clipById(clipId)?.animate?.html, sent().length]).toEqual(['', 1])
})
