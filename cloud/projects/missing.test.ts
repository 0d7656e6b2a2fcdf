/*
 * Sends four kept projects to the missing route and checks that it tells lost ones from deleted
 * ones and leaves out the one still there.
 */
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

test('a project older than the cloud was lost with the one before; a deleted one was not', async () => {
  const cloud = await testCloud()
  const person = await cloud.person('mira')
  const projects = '~/video-editor/video-projects'
  const newProject = async () => {
    const composition = { tracks: [], clips: [] }
    const made = await person.send('POST', projects, { projectName: 'Trip', composition })
    return made.body.data.fileId as string
  }
  const inBin = await newProject()
  await person.send('DELETE', `${projects}/${inBin}`)
  const kept = [
    { id: await newProject(), savedAtMs: 1000 },
    { id: 'of-the-old-cloud', savedAtMs: 1000 },
    { id: inBin, savedAtMs: 1000 },
    { id: 'deleted-for-good', savedAtMs: Date.now() + 1000 },
  ]
  const { body } = await person.send('POST', '~/video-editor/video-projects/missing', { kept })
  expect(body.data).toEqual({ missing: ['of-the-old-cloud'], deleted: [inBin, 'deleted-for-good'] })
})
