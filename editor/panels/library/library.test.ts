/*
 * Checks which library tabs fit a strip, which badge and hint a media card gets, and how the
 * reveal command is named. The functions under test take plain values, so no component or browser
 * is set up. The badge cases also pin precedence: a missing file is reported as such even while an
 * upload is under way.
 */
import { describe, expect, test } from 'vitest'
import { libraryRevealLabel, mediaBadge, missingHint, type MediaUploadState } from './libraryItems'
import { fitLibraryTabs } from './libraryTabs'

describe('the tab strip', () => {
  const tabs = ['media', 'music', 'text', 'shapes', 'effects']
  // With four gaps of 4 px these add up to 353, so the first case fits exactly. At 250 px the
  // budget is 250 - 40 - 4 = 206: three tabs take 198, a fourth would make 274.
  const widths = [70, 65, 55, 72, 75]
  test.each([
    { strip: 353, active: 'media', shown: tabs },
    { strip: 250, active: 'media', shown: ['media', 'music', 'text'] },
    { strip: 250, active: 'effects', shown: ['media', 'effects'] },
    { strip: 60, active: 'shapes', shown: ['shapes'] },
    { strip: 0, active: 'media', shown: tabs },
  ])('$strip px wide with $active open', ({ strip, active, shown }) => {
    // Filtering the full list keeps the hidden tabs in strip order, as the function returns them.
    const hidden = tabs.filter(tab => !shown.includes(tab))
    expect(fitLibraryTabs(tabs, widths, active, strip)).toEqual({ shown, hidden })
  })
  // An empty width list differs in length from the tabs, which counts as unmeasured, so even 100
  // px hides nothing.
  test('shows all until they are measured', () => {
    expect(fitLibraryTabs(tabs, [], 'media', 100).shown).toEqual(tabs)
  })
})

describe('the badge of a file', () => {
  const local = { orgFileId: 'local:a' }
  const cloud = { orgFileId: 'a' }
  const sending: MediaUploadState = { status: 'uploading', percent: 41.6, error: null }
  const failed: MediaUploadState = { status: 'failed', percent: 0, error: null }
  test.each([
    { item: cloud, text: undefined },
    { item: local, text: 'This device' },
    { item: local, upload: sending, text: '42%' },
    { item: local, upload: failed, text: 'Not uploaded' },
    { item: { ...local, missing: true }, upload: sending, text: 'Missing' },
    { item: { ...local, missing: true }, onWeb: true, text: 'Other device' },
    { item: { ...cloud, missing: true }, onWeb: true, text: 'Missing' },
  ])('$text', ({ item, upload, onWeb, text }) => {
    // A cloud file that is present gets null, which the optional chaining turns into the expected
    // undefined.
    expect(mediaBadge(item, upload, { canPickLocal: !onWeb, canUpload: true })?.text).toBe(text)
  })

  test('says why, and what to do', () => {
    const hint = (error: string | null, canUpload = true) =>
      mediaBadge(local, { ...failed, error }, { canPickLocal: true, canUpload })?.hint
    expect(hint('no room')).toBe('Didn’t upload — no room')
    // A null error falls back to the general advice.
    expect(hint(null)).toMatch(/try again from the status menu$/)
    expect(missingHint(local, false)).toMatch(/another computer/)
    expect(missingHint(local, true)).toMatch(/isn’t where it was/)
  })
})

test('the file browser has the name that its system gives it', () => {
  expect(['MacIntel', 'Win32', 'Linux x86_64'].map(libraryRevealLabel)).toEqual([
    ...['Show in Finder', 'Show in Explorer', 'Show in file manager'],
  ])
})
