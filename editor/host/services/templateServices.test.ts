// @vitest-environment node
import { expect, test } from 'vitest'
import { newDevice, openPage, snapshot } from '../../services/project/testing/device'
import { startRealCloud } from '../../services/project/testing/realCloud'

// Three stages: a first save that succeeds, a refused one, and the same one repeated.
test('no template is made of a project whose last edits the cloud refused', async () => {
  const cloud = await startRealCloud()
  const { session } = await openPage(newDevice(), cloud.connection)
  const { createTemplateServices } = await import('./templateServices')
  let title = 'one'
  // The title is read when a save asks for the snapshot, so changing it below makes an unsaved
  // edit.
  const edit = () => snapshot(title)
  const { save } = createTemplateServices({ orgId: () => cloud.orgId, edit, notify() {} })
  const saveAsTemplate = () => {
    session.queueSave(cloud.orgId, edit)
    return save({ name: 'Opener', category: 'reel', slots: [], platform: false })
  }
  session.openBlank({ projectName: 'Trip', width: 1920, height: 1080, fps: 30 })
  // The project needs a stored file before the real test; without one, `save` would stop at “Save
  // the project first.”
  session.queueSave(cloud.orgId, edit)
  await session.flushSave(cloud.orgId)

  title = 'two'
  cloud.network.refuses = /^PUT/
  expect(await saveAsTemplate()).toEqual({
    ok: false,
    error: 'The project’s last edits are not saved yet — Not now',
  })
  // The title is still “two”: the same edit is queued again, and now the template can be made.
  cloud.network.refuses = null
  expect(await saveAsTemplate()).toEqual({ ok: true })
})
