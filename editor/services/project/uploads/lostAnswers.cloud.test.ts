// @vitest-environment node
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { OrgFile } from '../../filesApi'
import { newDevice, openPage } from '../testing/device'
import { startRealCloud } from '../testing/realCloud'

test('an equal file that was there before a failed upload is not taken for its result', async () => {
  const cloud = await startRealCloud()
  const page = await openPage(newDevice(), cloud.connection)
  const upload = () =>
    page.uploadOrgFile(cloud.orgId, new File(['x'], 'clip.mp4', { lastModified: 1 }), { scope: 'org' })
  const earlier = await upload()
  // Without the gap both could fall in one millisecond, and the lookup accepts a creation time
  // equal to the time of the note.
  await wait(5) // the cloud notes whole milliseconds

  cloud.network.refusesWith = 503
  expect(await upload()).toMatchObject({ success: false, retryable: true })
  cloud.network.refusesWith = null
  // The 503 left the note in place, so this try first lists the cloud's files, passes over the
  // earlier one as older than the note, and sends again.
  const later = await upload()
  const { files } = await cloud.ask<{ files: OrgFile[] }>('GET', '/files?recursive=true')
  expect(files).toHaveLength(2)
  expect(later).toMatchObject({ success: true })
  expect(later).not.toEqual(earlier)
})
