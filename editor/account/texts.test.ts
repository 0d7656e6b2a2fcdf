/*
 * Pins the wording and rounding of the account helpers at their edges, from ages and storage
 * figures to the clean-up of what a server or the shell sends. Ages are counted back from one
 * fixed moment that is passed in, so they do not depend on the clock.
 */
import { expect, test } from 'vitest'
import { errorText } from './accountActions'
import { unwrapAccountResponse } from './accountApi'
import { lastSeenLabel } from './agentClients'
import { initialsOf } from './names'
import { storageFigures } from './storageFigures'
import { timeLabel } from './timeLabel'
import { normalizeUpdateState } from './updater'

const now = Date.parse('2026-06-18T12:00:00Z')
const secondsAgo = (seconds: number) => new Date(now - seconds * 1000).toISOString()

// The branch is picked by the exact age and only the number is rounded: 59 min 40 s is under an
// hour, yet it reads 60 min.
test.each([
  [undefined, '—'],
  ['soon', '—'],
  [secondsAgo(30), 'just now'],
  [secondsAgo(90), '2 min ago'],
  [secondsAgo(59 * 60 + 40), '60 min ago'],
  [secondsAgo(23 * 3600 + 2400), '24h ago'],
])('%s reads "%s"', (time, label) => expect(timeLabel(time, now)).toBe(label))

test('dates name their year only when it is another one', () => {
  // A negative count lies ahead: this is one hour after now and still in 2026.
  expect(timeLabel(secondsAgo(-3600), now)).not.toContain('2026')
  expect(timeLabel('2025-01-02T10:00:00Z', now)).toContain('2025')
})

test.each([
  [{ firstName: 'Ann', lastName: 'Lee' }, 'AL'],
  [{ firstName: 'Cher' }, 'C'],
  [{ email: 'ann.lee@example.com' }, 'AL'],
  [null, '?'],
])('the initials of %o are %s', (user, initials) => expect(initialsOf(user)).toBe(initials))

test.each([
  [20, 'just now'],
  [59.4 * 60, '59 minutes ago'],
  [89 * 60, '1 hour ago'],
  [91 * 60, '2 hours ago'],
])('an assistant seen %d s ago was here %s', (seconds, label) =>
  expect(lastSeenLabel(now - seconds * 1000, now)).toBe(label),
)

const gib = 2 ** 30
// Units are binary: 50 MiB is 0.049 GiB, which reads "<0.1" as usage and is left out as bin, while
// 60 MiB is 0.059 and reads 0.06.
test.each([
  [
    { usedBytes: 0, quotaGb: 100 },
    { used: '0.0', quota: 'of 100 GB', fraction: 0, bin: null },
  ],
  [{ usedBytes: 50 * 2 ** 20, quotaGb: 100 }, { used: '<0.1' }],
  [{ usedBytes: 9.96 * gib, quotaGb: 100 }, { used: '10.0' }],
  [{ usedBytes: 12.5 * gib }, { used: '13', quota: 'GB used', fraction: null }],
  [{ usedBytes: 1, quotaGb: 0 }, { fraction: 1 }],
  [{ usedBytes: 0, quotaGb: 0 }, { fraction: 0 }],
  [{ usedBytes: gib, trashBytes: 50 * 2 ** 20 }, { bin: null }],
  [{ usedBytes: gib, trashBytes: 60 * 2 ** 20 }, { bin: '0.06' }],
])('storage of %o reads %o', (usage, figures) => expect(storageFigures(usage)).toMatchObject(figures))

test('whatever a server or the shell sends becomes something to show', () => {
  expect([
    errorText('No.', 'x'),
    errorText({ errors: [{ message: 'A' }], message: 'B' }, 'x'),
    errorText(null, 'x'),
  ]).toEqual(['No.', 'A', 'x'])
  // A page has a data key of its own, but it must stay whole, or its total would be lost.
  const page = { data: [], meta: { total: 0 } }
  expect([{ data: page }, page, { data: { email: 'a' } }, { email: 'a' }].map(unwrapAccountResponse)).toEqual(
    [page, page, { email: 'a' }, { email: 'a' }],
  )
  // None of the three values is usable, so the record equals the one made from a bare number.
  expect(normalizeUpdateState({ phase: 'resting', percent: Infinity, version: 2 })).toEqual(
    normalizeUpdateState(7),
  )
})
