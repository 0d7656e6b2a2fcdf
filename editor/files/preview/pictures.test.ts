// @vitest-environment-options { "url": "http://app.localhost/" }
import { expect, test, vi } from 'vitest'
import { openDialog } from '../../account/testing/openDialog'

test('a picture that the page can’t show comes from the cloud, and where it can’t either, that is said', async () => {
  const file = {
    id: 'f',
    fileName: 'scan.tiff',
    fileType: 'image/tiff',
    fileUrl: '/whole',
    thumbnailUrl: '/small',
  }
  // Only the file itself is answered with a body; the other requests get 501, so each fallback is
  // tried and fails.
  const { text, api } = await openDialog(
    () => import('./AppFilePreviewDialog.vue'),
    ({ path }) => (path === '/whole' ? { body: {} } : { status: 501 }),
    { props: { modelValue: true, file } },
  )
  const picture = () => document.querySelector('.canvas img')
  await expect.poll(picture).not.toBeNull()
  // The failed decoding is played by this event, which starts the fallbacks.
  picture()?.dispatchEvent(new Event('error'))
  await vi.waitFor(() => expect(text()).toContain('Couldn’t load preview'))
  const asked = api.requests.filter(({ method }) => method === 'GET').map(({ path }) => path)
  // The order counts: the whole file, then the cloud's JPEG, then the small picture as the last
  // resort.
  expect(asked).toEqual(['/whole', '/organizations/w1/files/f/jpeg', '/small'])
})
