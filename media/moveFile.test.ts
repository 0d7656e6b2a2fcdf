/*
 * Checks when `moveFile` tries again, with a fake `rename` that refuses on demand and a platform
 * name set by hand, so it runs alike on every system. The waits are real, so the refusal that
 * never ends takes over half a second.
 */
import { rename } from 'node:fs/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { moveFile } from './moveFile'

vi.mock('node:fs/promises', () => ({ rename: vi.fn() }))
const { platform } = process
const on = (name: string) => Object.defineProperty(process, 'platform', { value: name })
afterEach(() => on(platform))

/**
 * `moveFile` decides by `code`, not by the message.
 */
const refusal = (code: string) => Object.assign(new Error(code), { code })

test('a file that Windows holds for a moment is moved all the same; other refusals count at once', async () => {
  const tries = vi.mocked(rename)
  on('win32')
  tries.mockRejectedValueOnce(refusal('EPERM')).mockRejectedValueOnce(refusal('EBUSY')).mockResolvedValue()
  await moveFile('a', 'b')
  expect(tries).toHaveBeenCalledTimes(3)

  // Waits double from 10 ms; after 630 ms the next, of 640, would pass the limit of 1000.
  tries.mockClear().mockRejectedValue(refusal('EPERM'))
  await expect(moveFile('a', 'b')).rejects.toThrow('EPERM')
  expect(tries.mock.calls.length).toBeGreaterThan(5)

  tries.mockClear().mockRejectedValue(refusal('ENOENT'))
  await expect(moveFile('a', 'b')).rejects.toThrow('ENOENT')
  on('linux')
  tries.mockRejectedValue(refusal('EACCES'))
  await expect(moveFile('a', 'b')).rejects.toThrow('EACCES')
  // One try for ENOENT and one for EACCES, as the calls weren't cleared in between.
  expect(tries).toHaveBeenCalledTimes(2)
})
