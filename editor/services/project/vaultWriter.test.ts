/*
 * Runs a `VaultWriter` against a vault whose every write hangs until the test releases it, so the
 * test decides which edits are still waiting when the next one arrives. `oneWritten` releases them
 * one at a time, in the order they began.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { EditorClip } from '../../model/types'
import { installEditorShell, type EditorShell } from '../editorShell'
import type { SavedDocument } from './savedDocument'
import { VaultWriter } from './vaultWriter'

test('edits that wait for a slow disk are written, each behind the copy that it belongs to', async () => {
  const lines: string[] = []
  const busy: ((isWritten: true) => void)[] = []
  /** The disk is done with one thing, and whatever waits for that has begun. */
  const oneWritten = async () => {
    busy.shift()?.(true)
    await new Promise(resolve => setTimeout(resolve))
  }
  const projectVault: Partial<EditorShell['projectVault']> = {
    write: () => new Promise(resolve => busy.push(resolve)),
    add: (_key, line) => {
      const { copyId, change } = JSON.parse(line) as { copyId: string; change: { clips: EditorClip[] } }
      // One entry for each line handed to the disk; edits that were joined while waiting show up
      // as one entry, such as `first: a,b`.
      lines.push(`${copyId}: ${change.clips.map(({ id }) => id).join()}`)
      return new Promise(resolve => busy.push(resolve))
    },
  }
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase: '' },
    projectVault: projectVault as EditorShell['projectVault'],
  })
  onTestFinished(() => installEditorShell(null))

  const writer = new VaultWriter(() => 'project')
  const copy = (copyId: string) => ({ copyId, json: '{}', hash: '' }) as SavedDocument
  const marks = { confirmedLocalHash: null, serverHash: null, serverUpdatedAt: null }
  const edit = (id: string) => void writer.add({ change: { clips: [{ id } as EditorClip] } })

  void writer.write(copy('first'), 'Trip', marks)
  edit('a')
  edit('b')
  await oneWritten()
  edit('c') // while a and b are on their way
  void writer.write(copy('second'), 'Trip', marks)
  edit('d') // while c still waits
  // Four writes are left after the first copy: the line with a and b, the line with c, the second
  // copy and the line with d.
  for (let left = 0; left < 4; left++) await oneWritten()
  expect(lines).toEqual(['first: a,b', 'first: c', 'second: d'])
})
