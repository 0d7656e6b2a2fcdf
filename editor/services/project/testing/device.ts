/*
 * Imitates a computer and the windows opened on it, so that tests can reload, crash and run pages
 * side by side. A device is plain memory that outlives its pages. Opening a page resets the module
 * registry, installs a shell backed by that memory, and only then imports the editor's modules.
 * Killing a page flips one flag that the shell's callbacks consult, while the device keeps what
 * was written before.
 */
import { vi } from 'vitest'
import type { StashRequest, StashResult, VaultCopy, VaultSyncMark } from '../../../../bridge/durability'
import type { EditorComposition, SaveSnapshot } from '../../../model/types'
import type { EditorShell } from '../../editorShell'
import { sharedStorage } from '../../testing/editorPage'

/** What outlives a page: the shell's store, project vault and media stash of one computer. */
export function newDevice() {
  return {
    storage: sharedStorage(),
    vault: new Map<string, VaultCopy>(),
    /** Earlier copies, as text. */
    history: [] as string[],
    stash: new Map<string, { relPath: string; bytes: Uint8Array<ArrayBuffer> }>(),
  }
}
export type Device = ReturnType<typeof newDevice>

export type Page = Awaited<ReturnType<typeof openPage>>

/**
 * A newly loaded window on the device, with modules and memory of its own. Once killed it can neither write to
 * the device nor send anything.
 */
export async function openPage(device: Device, connection: EditorShell['connection']) {
  // Without the reset, a second page would get the first one's module instances, and with them its
  // memory.
  vi.resetModules()
  let isAlive = true
  // The flag is checked only when a call begins, so work that has already started still finishes.
  // A call after the kill rejects instead of throwing at once.
  const living = <A extends unknown[], R>(work: (...args: A) => R) => {
    return async (...args: A): Promise<Awaited<R>> => {
      if (!isAlive) throw new Error('The page is gone')
      return await work(...args)
    }
  }
  const { installEditorShell } = await import('../../editorShell')
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: {
      ...connection,
      // Throws directly, not through a promise, so a dead page gets no headers for a request.
      getAuthHeaders: () => {
        if (!isAlive) throw new Error('The page is gone')
        return connection.getAuthHeaders?.()
      },
    },
    storage: {
      get: device.storage.get,
      // A late write is dropped without an error, unlike the vault's, which rejects. Reading still
      // works after the kill.
      set: (key, value) => void (isAlive && device.storage.set(key, value)),
    },
    projectVault: {
      write: living((key: string, json: string, projectName: string, sync?: VaultSyncMark) => {
        const before = device.vault.get(key)
        if (before) device.history.push(before.json)
        // The new record starts without added lines, so those that belonged to the replaced copy
        // go with it. Only its main text reaches the history.
        device.vault.set(key, { json, meta: { projectName, savedAtMs: Date.now(), sync } })
        return true
      }),
      setAside: living((_key: string, json: string) => device.history.push(json) > 0),
      add: living((key: string, line: string) => {
        const copy = device.vault.get(key)
        // Lines join an existing copy, each ended by a line break. Without a copy nothing is
        // stored and the answer is false.
        if (copy) device.vault.set(key, { ...copy, added: `${copy.added ?? ''}${line}\n` })
        return copy !== undefined
      }),
      read: living((key: string) => device.vault.get(key) ?? null),
      forget: living((key: string) => void device.vault.delete(key)),
      marker: living(() => undefined),
      revisions: living(() => []),
      unclean: living(() => []),
      kept: living(() =>
        [...device.vault].map(([projectKey, { meta }]) => {
          return { projectKey, projectName: meta.projectName, savedAtMs: meta.savedAtMs }
        }),
      ),
    },
    stashMedia: living(({ data, name, mimeType }: StashRequest): StashResult => {
      const id = crypto.randomUUID()
      // The id is the folder: id "ab" and name "take.webm" give "ab/take.webm". Releasing cuts at
      // the first slash to get the map's key "ab" back.
      const relPath = `${id}/${name}`
      device.stash.set(id, { relPath, bytes: new Uint8Array(data) })
      const file = { id, name, mimeType, sizeBytes: data.length, url: `tovu-local://${id}` }
      return { ok: true, file, relPath }
    }),
    stashList: living(() =>
      [...device.stash.values()].map(({ relPath, bytes }) => ({
        relPath,
        bytes: bytes.length,
        mtimeMs: Date.now(),
      })),
    ),
    releaseStash: living((relPath: string) => device.stash.delete(relPath.slice(0, relPath.indexOf('/')))),
  })
  // All of these load after the same reset, so they share one set of modules, and the session and
  // the journal returned here work on the same state.
  const [{ useEditorSession }, journal, stash, { uploadStashed }, { uploadOrgFile }, library] =
    await Promise.all([
      import('../useEditorSession'),
      import('../journal/uploadJournal'),
      import('../journal/stash'),
      import('../journal/uploadStashed'),
      import('../uploads/uploadOrgFile'),
      import('../library/useProjectLibrary'),
    ])
  return {
    session: useEditorSession(),
    ...journal,
    ...stash,
    uploadStashed,
    uploadOrgFile,
    useProjectLibrary: library.useProjectLibrary,
    kill: () => void (isAlive = false),
  }
}

/** A project whose title clip tells its versions apart. */
export function snapshot(title: string, media: string[] = []): SaveSnapshot {
  // Clip 0 carries the title and no file id. With one medium, clip 1 starts at 1000 ms and uses
  // the medium's id as both label and file id.
  const clips = [title, ...media].map((label, index) => ({
    id: `clip-${index}`,
    trackId: 'main',
    label,
    startMs: index * 1000,
    durationMs: 1000,
    ...(index > 0 && { orgFileId: label }),
  }))
  const composition = { width: 1920, height: 1080, fps: 30, tracks: [{ id: 'main' }], clips }
  // Ids that begin with "local:" are not in the cloud yet, so they are left out here, although
  // their clips still name them.
  const mediaRefs = media
    .filter(id => !id.startsWith('local:'))
    .map(orgFileId => ({ orgFileId, displayName: 'clip', mimeType: 'video/mp4', sizeBytes: 0 }))
  return { composition: composition as unknown as EditorComposition, mediaRefs }
}

/**
 * Reads back what snapshot puts into the first clip; undefined when there is no composition or no
 * clip.
 */
export function titleOf(composition: EditorComposition | null | undefined): string | undefined {
  return composition?.clips[0]?.label
}
