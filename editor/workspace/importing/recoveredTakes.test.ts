/*
 * Checks how takes left over from a closed project come back when recovery runs. A helper opens a
 * project with one voice block and remembers takes for that block; the tests settle a take or
 * leave it open, and may remove the block, before they run the recovery. The outcome shows in the
 * block's recording id, on the shelf and in the toasts.
 */
import { expect, test } from 'vitest'
import { forgetTakesNamedIn, rememberTake } from '../../services/project/unfinishedTakes'
import { useEditorSession } from '../../services/project/useEditorSession'
import { sharedStorage } from '../../services/testing/editorPage'
import type { Notices } from '../notices/useNotices'
import { editorWith, installShell } from '../testing/openEditor'
import { useMediaAdding } from './useMediaAdding'
import type { useMediaImport } from './useMediaImport'

/** An open project with a voice block. The device's disk has whatever take is asked for. */
function openProject() {
  installShell({
    storage: sharedStorage(),
    finishTake: async id => ({
      file: { id, name: 'voice.webm', mimeType: 'audio/webm', sizeBytes: 5, url: `tovu-local://${id}` },
      relPath: `${id}/voice.webm`,
      durationMs: 1000,
      kind: 'audio',
    }),
  })
  const opened = editorWith()
  const { comp, editor, run } = opened
  // Empty objects are enough here: recovery makes no page URLs and lists nothing as pending, and
  // it merely hands the notices on.
  const { recoverRecordings } = run(() =>
    useMediaAdding(editor, {} as Notices, {} as ReturnType<typeof useMediaImport>),
  )
  const voiceClipId = comp.addVoiceBlock(comp.ensureAudioTrack().id, 0)?.id ?? ''
  const remember = (takeId: string) =>
    rememberTake({
      takeId,
      voiceClipId,
      orgId: 'org',
      project: useEditorSession().vaultKey(),
      mimeType: 'audio/webm',
      kind: 'audio',
      hasAudio: true,
    })
  return { ...opened, recoverRecordings, remember, voiceClipId }
}

test('what was said while the project closed comes back to its voice block', async () => {
  const { comp, editor, recoverRecordings, remember, voiceClipId } = openProject()
  const media = { srcUrl: '', mimeType: 'audio/webm' }
  // Both takes name the same block and are offered to it in turn, so the later id replaces the
  // earlier one.
  for (const takeId of ['first', 'last']) remember(takeId)({ ...media, orgFileId: `local:${takeId}` })
  await recoverRecordings()
  expect(comp.clipById(voiceClipId)?.voice?.recordingOrgFileId).toBe('local:last')
  forgetTakesNamedIn(useEditorSession().vaultKey(), () => '"local:last"')
  await recoverRecordings() // the first was given up for the last, and doesn't come back
  expect(comp.clipById(voiceClipId)?.voice?.recordingOrgFileId).toBe('local:last')

  // Nothing was settled, so the media has to come from finishTake above. The 1000 ms it reports
  // spare recovery a probe of the file.
  remember('cut-off')('unknown') // its page died
  await recoverRecordings()
  expect(comp.clipById(voiceClipId)?.voice?.recordingOrgFileId).toBe('local:cut-off')
  // A take that its block accepted is not put on the shelf as well.
  expect(editor.shelf.items.value).toEqual([])
})

test('a take whose block is gone is found among the media', async () => {
  const { comp, editor, recoverRecordings, remember, voiceClipId, toasts } = openProject()
  remember('take')('unknown')
  // Without the block, recovery has nowhere to return the sound and falls back to the shelf.
  comp.removeClip(voiceClipId)
  await recoverRecordings()
  expect(editor.shelf.items.value).toMatchObject([{ orgFileId: 'local:take', label: 'Voiceover' }])
  expect(toasts.at(-1)).toContain('find it in your media')
})
