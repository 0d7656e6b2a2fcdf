/*
 * Closes a simulated page while a vault write is unanswered, with a render beside it that never
 * answers and so must not be waited for.
 */
import { expect, test, vi } from 'vitest'
import type { PageHost } from '../bridge/host'
import { finishWrites } from './lastWrites'

test('a closing page waits for what it writes, and for what had to wait for that, but for nothing else', async () => {
  const answers: (() => void)[] = []
  const call = vi.fn((method: string) =>
    method === 'tovu:local-render' ? new Promise(() => {}) : new Promise<void>(done => answers.push(done)),
  )
  const page = new EventTarget()
  const host = finishWrites({ call, on: vi.fn(), park: vi.fn(), startValues: {} } as PageHost, page)

  void host.call('tovu:local-render', [])
  void host
    .call('tovu:vault-write', ['a whole copy'])
    .then(() => host.call('tovu:vault-add', ['the last edit']))
  const left = vi.fn()
  page.dispatchEvent(
    Object.assign(new Event('pagehide'), { waitUntil: (work: Promise<unknown>) => void work.then(left) }),
  )
  // 20 ms outlast the zero-delay timer after which `finishWrites` looks for new writes.
  const settle = () => new Promise(resolve => setTimeout(resolve, 20))
  await settle()
  // Answers the first write; only then is the second one called, and its answer becomes
  // `answers[1]`.
  answers[0]?.()
  await settle()
  expect(call).toHaveBeenLastCalledWith('tovu:vault-add', ['the last edit'])
  expect(left).not.toHaveBeenCalled()
  answers[1]?.()
  await vi.waitFor(() => expect(left).toHaveBeenCalled())
})
