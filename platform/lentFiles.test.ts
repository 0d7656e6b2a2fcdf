/*
 * Puts a fake `gdbus` with a fixed answer in place and checks what `lastingPath` makes of it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { lastingPath } from './lentFiles'
import { fakeProgram } from './testing/startTestRuntime'

const lent = '/run/user/1000/doc/3642252b/Lent'

// In the first row `\303\251` is octal for the bytes C3 A9, which are é in UTF-8.
test.each([
  [String.raw`(b"/home/ada/L'\303\251t\303\251", {'snap.chromium': ['read']})`, "/home/ada/L'été"],
  [String.raw`(b'/home/ada/a \\ \"b\"', @a{sas} {})`, '/home/ada/a \\ "b"'],
  ['', lent], // the portal does not know it
])('after the answer %s, a lent file is known as %s', async (answer, path) => {
  const portal = fakeProgram('gdbus', answer)
  onTestFinished(() => portal.remove())
  expect(await lastingPath(lent)).toBe(path)
  expect(await lastingPath(`${lent}/day 1/a.mp4`)).toBe(`${path}/day 1/a.mp4`)
  // This path holds no loan, so it comes back unchanged whatever the portal answers.
  expect(await lastingPath('/home/ada/a.mp4')).toBe('/home/ada/a.mp4')
})
