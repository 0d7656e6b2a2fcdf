/*
 * Tables of cases for the small functions behind the tiles and the profile, mostly at the values
 * where a result changes.
 */
import { expect, test } from 'vitest'
import { displayNameOf, initialsOf } from './profile'
import { relativeTimeLabel } from './relativeTime'
import { projectHues } from './tileArt'

// For 'abc' the hash is 96354: modulo 360 that is 234, and its upper bits add 16 to the fixed 40,
// giving 290.
test.each([
  { id: 'abc', hues: [234, 290] },
  { id: 'x12020', hues: [5, -4] },
])('the colours of $id', ({ id, hues }) => expect(projectHues(id)).toEqual(hues))

const second = 1000
const minute = 60 * second
const hour = 60 * minute

// Each unit is rounded from the one before: 90 minutes are 1.5 hours and read as 2, while 156
// hours are 6.5 days, round to 7 and become a date.
test.each([
  { ageMs: -hour, label: 'just now' },
  { ageMs: 29 * second, label: 'just now' },
  { ageMs: 30 * second, label: '1 min ago' },
  { ageMs: 89 * minute, label: '1 hour ago' },
  { ageMs: 90 * minute, label: '2 hours ago' },
  { ageMs: 23.5 * hour, label: '1 day ago' },
  { ageMs: 155 * hour, label: '6 days ago' },
  { ageMs: 156 * hour, label: expect.stringMatching(/^(?!.*ago).*\b1[34]\b/) },
  { ageMs: NaN, label: '' },
])('$ageMs ms ago reads $label', ({ ageMs, label }) => {
  // 156 hours earlier is midnight UTC on 14 May, which is still the 13th in zones west of it, so
  // the pattern takes both.
  const now = Date.UTC(2026, 4, 20, 12)
  expect(relativeTimeLabel(now - ageMs, now)).toEqual(label)
})

test.each([
  { profile: {}, name: 'You', initials: '?' },
  { profile: { email: 'mira@studio.example' }, name: 'mira@studio.example', initials: 'MI' },
  { profile: { firstName: 'q', lastName: 'z' }, name: 'q z', initials: 'QZ' },
  { profile: { firstName: null, lastName: 'x', email: 'a@b.c' }, name: 'x', initials: 'X' },
])('$name has the initials $initials', ({ profile, name, initials }) => {
  expect([displayNameOf(profile), initialsOf(profile)]).toEqual([name, initials])
})
