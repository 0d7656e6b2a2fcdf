/*
 * Checks that public hosts, written as IPv4 or bracketed IPv6, are told apart from local, private,
 * IPv4-mapped and unresolvable ones.
 */
import { expect, test } from 'vitest'
import { isOnTheWeb } from './onTheWeb'

test.each([
  ['93.184.216.34', true],
  ['[2606:4700::1111]', true],
  ['localhost', false],
  ['127.9.9.9', false],
  ['[::1]', false],
  ['[::ffff:127.0.0.1]', false],
  ['[::ffff:c0a8:101]', false],
  ['192.168.1.1', false],
  ['[fd00::1]', false],
  ['no-such-host.invalid', false],
])('%s is on the web: %s', async (host, isOut) => {
  expect(await isOnTheWeb(host)).toBe(isOut)
})
