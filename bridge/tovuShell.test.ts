/*
 * Runs `createTovuShell` against a fake host and checks what crosses in both directions. The host
 * records each call as one flat array, answers through a function that the test supplies, and
 * keeps listeners per channel so that `push` can play the shell's part. Focus comes from a bare
 * `EventTarget`, so no browser window is needed.
 */
import { expect, test } from 'vitest'
import type { PageHost } from './host'
import { createTovuShell } from './tovuShell'

function setUp(startValues = {}, answer: (method: string) => unknown = () => null) {
  const calls: unknown[][] = []
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const push = (channel: string, value?: unknown) => listeners.get(channel)?.forEach(listen => listen(value))
  const host: PageHost = {
    call: async (method, args) => {
      calls.push([method, ...args])
      // Runs inside an async function, so an `answer` that throws becomes a rejected promise, as
      // the failing attach below needs.
      return answer(method)
    },
    on(channel, listen) {
      const heard = listeners.get(channel) ?? new Set()
      listeners.set(channel, heard.add(listen))
      return () => void heard.delete(listen)
    },
    park: files => `${files.length} files`,
    startValues,
  }
  const focus = new EventTarget()
  return {
    shell: createTovuShell(host, focus),
    calls,
    push,
    focus,
    // Undefined for a channel that nobody ever subscribed to, 0 once its last listener has gone.
    count: (name: string) => listeners.get(name)?.size,
  }
}

test('the display signature is there at once and follows the displays', () => {
  expect(setUp().shell.displaySignature()).toBe('unknown')
  const { shell, push } = setUp({ 'tovu:display-signature': '0,0,1x1@1' })
  expect(shell.displaySignature()).toBe('0,0,1x1@1')
  push('tovu:displays-changed', '0,0,2x2@1')
  expect(shell.displaySignature()).toBe('0,0,2x2@1')
  push('tovu:displays-changed', '')
  expect(shell.displaySignature()).toBe('unknown')
})

test('progress is heard while its request runs, also when that fails', async () => {
  const seen: unknown[] = []
  // Pushes from within the call, so only a listener that was added before the request went out can
  // hear them.
  const { shell, push, count } = setUp({}, method => {
    push('tovu:local-render-progress', { percent: 5, stage: 'Audio' })
    push('tovu:local-render-event', { type: 'resumed', percent: 1 })
    if (method === 'tovu:local-render-attach') throw new Error('gone')
    return { ok: true }
  })
  await shell.localRender({} as never, (percent, stage) => seen.push([percent, stage]))
  await expect(shell.attachLocalRender('r1', event => seen.push(event))).rejects.toThrow('gone')
  await shell.resumePendingLocalRender()
  // Six pushes, two entries: `localRender` hears only its progress channel, the failing attach
  // only the event channel, and the resume was given no listener.
  expect(seen).toEqual([[5, 'Audio'], { type: 'resumed', percent: 1 }])
  expect([count('tovu:local-render-progress'), count('tovu:local-render-event')]).toEqual([0, 0])
})

test('calls cross as the shell expects them', async () => {
  const { shell, calls, focus } = setUp()
  shell.onOpenProjectFile(() => {})
  shell.onDeepLink(() => {})
  await shell.compareResolved('f1')
  await shell.listCaptureSources({ types: ['screen'] })
  await shell.grantDroppedMedia([new File([], 'a')])
  shell.closeNow()
  shell.agent.reply('call-1', { ok: true, summary: '' })
  focus.dispatchEvent(new Event('focus'))
  // The order counts too: each subscription announces itself at once, and calls that nobody awaits
  // are still recorded on the spot.
  expect(calls).toEqual([
    ['tovu:open-project-ready'],
    ['tovu:deep-link-ready'],
    ['tovu:compare-resolved', { fileId: 'f1' }],
    ['tovu:capture-sources', ['screen']],
    ['tovu:grant-dropped-media', { parked: '1 files' }],
    ['tovu:close-now'],
    ['tovu:agent-result', { id: 'call-1', result: { ok: true, summary: '' } }],
    ['tovu:window-focused'],
  ])
})
