import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

test('a project older than the cloud was lost with the one before; a deleted one was not', async () => {
  const cloud = await testCloud()
  const person = await cloud.person('mira')
  const composition = { tracks: [], clips: [] }
  const made = await person.send('POST', '~/video-editor/video-projects', {
    projectName: 'Trip',
    composition,
  })
  const kept = [
    { id: made.body.data.fileId, savedAtMs: 1000 },
    { id: 'of-the-old-cloud', savedAtMs: 1000 },
    { id: 'deleted-for-good', savedAtMs: Date.now() + 1000 },
  ]
  const { body } = await person.send('POST', '~/video-editor/video-projects/missing', { kept })
  expect(body.data.missing).toEqual(['of-the-old-cloud'])
})
