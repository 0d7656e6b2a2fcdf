/*
 * The composed look counts as the ready one only while style and highlight equal those of the
 * base, so emojis may change freely, and setting the old colour back restores the key.
 */
import { expect, test } from 'vitest'
import { captionLookByKey } from '../../model/text/captionLooks'
import { useCaptionChoice } from './useCaptionChoice'

test('a ready look stays itself until its style or colour is changed', () => {
  const { startFrom, style, highlight, emojis, look } = useCaptionChoice()
  startFrom(captionLookByKey('beast'))
  emojis.value = false
  expect(look.value).toMatchObject({ key: 'beast', emojis: false })

  emojis.value = true
  // Label and uppercase still come from the base.
  style.value = 'classic'
  expect(look.value).toMatchObject({ key: 'custom', label: 'Beast', emojis: false, uppercase: true })

  startFrom(captionLookByKey('impact'))
  highlight.value = '#FFD400'
  expect(look.value.key).toBe('custom')
  highlight.value = '#FFFFFF'
  expect(look.value.key).toBe('impact')
})
