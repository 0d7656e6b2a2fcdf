/*
 * Runs importing and adding against a pretended shell whose answers depend on file names, so that
 * a name containing "locked", "half" or "drone" picks the case. Two readers of media stand side by
 * side, the page's probe and the shell's look into the file, and their durations differ to show
 * which one was believed. The tests then compare shelf, clips and toasts. Toasts are mostly
 * compared as whole lists, so their number and order count as well.
 */
import { expect, test, vi } from 'vitest'
import type { EditorProps } from '../editorContract'
import { useNotices } from '../notices/useNotices'
import { editorWith, installShell } from '../testing/openEditor'
import { useMediaAdding } from './useMediaAdding'
import { useMediaImport } from './useMediaImport'

// Vitest hoists this call above the imports, so the code under test gets the mock. Null stands for
// a file that the page can't read; any other file lasts 3000 ms.
vi.mock('../../render/capture/probeMediaMetadata', () => ({
  probeMediaMetadata: (url: string) =>
    Promise.resolve(/drone|broken|voice/.test(url) ? null : { durationMs: 3000 }),
}))

const file = (name: string, type = '') => new File(['bytes'], name, { type })

/** The shell grants every file but those named "locked". */
function open(props: EditorProps = {}, stash?: 'works' | 'full') {
  installShell({
    capabilities: { pickLocalMedia: true },
    // The answers keep the order of the files, null included, because the import matches them by
    // index.
    grantDroppedMedia: files =>
      Promise.resolve(
        files.map(({ name, type }) =>
          name.startsWith('locked')
            ? null
            : {
                id: name,
                name,
                sizeBytes: name.startsWith('empty') ? 0 : 5,
                mimeType: type,
                url: `tovu-local://${name}`,
                ...(name.startsWith('half') && { isBrokenOff: true }),
              },
        ),
      ),
    // 5000 ms here against 3000 from the page. "talk" and "half" are known to both readers,
    // "drone" and "voice" only to the shell, "broken" to neither. A null picture marks a sound.
    lookIntoMedia: url =>
      Promise.resolve(
        /drone|voice|talk|half/.test(url)
          ? {
              durationMs: 5000,
              picture: url.includes('drone') ? { width: 64, height: 48 } : null,
              frames: [],
            }
          : null,
      ),
    // With "full" the disk refuses and tells its free bytes; without the argument stashing fails
    // for another reason.
    stashMedia: ({ name, mimeType }) => {
      if (stash === 'full') return Promise.resolve({ ok: false, reason: 'disk-full', freeBytes: 10 })
      const kept = { id: 'stash', name, mimeType, sizeBytes: 5, url: 'tovu-local://stash' }
      return Promise.resolve(
        stash ? { ok: true, file: kept, relPath: `stash/${name}` } : { ok: false, reason: 'x' },
      )
    },
  } as Parameters<typeof installShell>[0])
  const opened = editorWith(props)
  const notices = useNotices()
  const imports = opened.run(() => useMediaImport(opened.editor, notices))
  // Read through a function because the shelf's list may be replaced after opening.
  return { ...opened, notices, imports, ...imports, shelved: () => opened.editor.shelf.items.value }
}

test('dropped files line up on their layer; sound goes to a layer for sound', async () => {
  const { comp, importMediaFiles, toasts } = open()
  const track = comp.addTrack('video')
  if (!track) throw new Error('no layer')
  // The last file has no type, so only its name can get it accepted.
  const files = [
    file('a.mp4', 'video/mp4'),
    file('s.mp3', 'audio/mpeg'),
    file('b.png', 'image/png'),
    file('C.MOV'),
  ]
  await importMediaFiles(files, { track, atMs: 10_000 })
  const placed = comp.composition.clips.map(clip => {
    return [clip.label, comp.trackKindOf(clip.trackId), clip.startMs, clip.durationMs]
  })
  // Each start is the end of the file before, whichever layer that is on: 10 000 + 3000 = 13 000
  // for the sound, 16 000 for the still, and 16 000 + 4000 = 20 000 for the last.
  expect(placed).toEqual([
    ['a.mp4', 'video', 10_000, 3000],
    ['s.mp3', 'audio', 13_000, 3000],
    ['b.png', 'video', 16_000, 4000],
    ['C.MOV', 'video', 20_000, 3000],
  ])
  expect(toasts).toEqual(['4 added to your timeline'])
  // A single undo has to take away all four clips. The redo puts them back, since the next drop
  // needs the layer to be occupied.
  comp.undo()
  expect(comp.composition.clips).toEqual([])
  comp.redo()

  const names = ['d.mp4', 'e.mp4', 'f.mp4']
  await importMediaFiles(
    names.map(name => file(name, 'video/mp4')),
    { track, atMs: 18_000 },
  )
  const others = comp.composition.clips.slice(-3)
  // At 18 000 the still (16 000 to 20 000) is in the way, and C.MOV follows until 23 000. The row
  // isn't split around them: all three clips go together to one other layer and keep their times.
  expect(others.map(({ startMs }) => startMs)).toEqual([18_000, 21_000, 24_000])
  const layers = new Set(others.map(({ trackId }) => trackId))
  expect([layers.size, layers.has(track.id)]).toEqual([1, false])
})

test('what is no media is refused, and what exists only in this window is named', async () => {
  const { importMediaFiles, toasts, shelved, notices } = open(
    { uploadRecording: () => Promise.resolve(null) },
    'full',
  )
  // With no usable file the import ends after one message and skips the count of refused files.
  await importMediaFiles([file('notes.txt', 'text/plain')])
  // The shell grants nothing for "locked.mp4", so its bytes are kept instead. The disk is full and
  // the upload gives null, which leaves the file in this window alone.
  await importMediaFiles([file('notes.txt', 'text/plain'), file('locked.mp4', 'video/mp4')])
  // The id is made of "local:", the name and the size, here the 5 characters of "bytes".
  expect(shelved()).toMatchObject([{ orgFileId: 'local:locked.mp4:5' }])
  expect(notices.diskFull.value).toEqual({ name: 'locked.mp4', freeBytes: 10 })
  expect(toasts).toEqual([
    'Drop video, audio or image files',
    '1 file(s) skipped — not video, audio or images',
    '1 added to your media',
    expect.stringContaining('1 file(s) stayed on this computer'),
  ])
})

test('of a download that broke off there is as much as has arrived', async () => {
  const { importMediaFiles, toasts, shelved } = open()
  await importMediaFiles([file('half.mp4', 'video/mp4')])
  expect(shelved()).toMatchObject([{ label: 'half.mp4', durationMs: 5000 }]) // the page believes 3000
  expect(toasts).toEqual([expect.stringMatching(/^1 added to your media · 1 not whole.*half\.mp4/)])
})

test('files that nothing can read are named, however they come; foreign formats are no such files', async () => {
  const { importMediaFiles, addPickedFiles, toasts, shelved } = open()
  const names = ['drone.mov', 'empty.mp4', 'broken.mp4']
  // The first is read by the shell alone, the second has size 0, and the third is unknown to both
  // readers.
  await importMediaFiles(names.map(name => file(name, 'video/mp4')))
  expect(shelved()).toMatchObject([{ label: 'drone.mov', durationMs: 5000 }])
  // The map index serves as size: "empty.mp4" gets 0 and "broken.mp4" gets 1, so one fails on its
  // size and the other on being read.
  await addPickedFiles(
    names.slice(1).map((name, sizeBytes) => ({
      id: `local:picked-${name}`,
      name,
      sizeBytes,
      mimeType: 'video/mp4',
      streamUrl: `tovu-local://${name}`,
    })),
  )
  expect(shelved()).toHaveLength(1)
  expect(toasts).toEqual([
    '1 added to your media · 2 couldn’t be read (empty.mp4, broken.mp4)',
    'Nothing could be added — empty.mp4, broken.mp4',
  ])
})

test('what has no picture is a sound, whatever its file is called', async () => {
  const { comp, addPickedFiles, shelved } = open()
  await addPickedFiles(
    [
      ['voice.amr', 'application/octet-stream'],
      ['talk.mp4', 'video/mp4'],
      ['drone.mts', 'application/octet-stream'],
    ].map(([name = '', mimeType]) => ({
      id: `local:${name}`,
      name,
      sizeBytes: 5,
      mimeType,
      streamUrl: `tovu-local://${name}`,
    })),
  )
  // Without a picture the type becomes a sound type: audio/mpeg for the unknown one, audio/mp4 for
  // video/mp4. The third has a picture and keeps its type. 3000 shows that the page's duration
  // counts when the page can read the file.
  expect(shelved().map(({ mimeType, durationMs }) => [mimeType, durationMs])).toEqual([
    ['audio/mpeg', 5000],
    ['audio/mp4', 3000],
    ['application/octet-stream', 5000],
  ])
  // Picked files go to the shelf only, never to the timeline.
  expect(comp.composition.clips).toEqual([])
})

test('a captured frame is kept and uploaded; a failed upload of a kept one is no loss', async () => {
  // One outcome for each upload, in turn: the first succeeds, the second gives nothing. No stash
  // is set up, so the second frame has no copy on the device either and is reported with a
  // warning.
  const outcomes = [{ orgFileId: 'file-1' }, null]
  const opened = open({ uploadRecording: () => Promise.resolve(outcomes.shift()) })
  const { editor, notices, imports, shelved, toasts } = opened
  const { addCapturedFrame } = useMediaAdding(editor, notices, imports)
  await addCapturedFrame({ blob: new Blob(['png']), atMs: 83_450 })
  await addCapturedFrame({ blob: new Blob(['png']), atMs: 0 })
  expect(shelved()).toMatchObject([
    { orgFileId: 'file-1', label: 'Frame 01:23.4' },
    { orgFileId: 'local:frame-00000.png:3', label: 'Frame 00:00.0' },
  ])
  expect(toasts).toEqual([
    '📸 Frame saved to your media',
    'Frame saved — the upload failed, so export may skip it',
  ])
})

test('library tiles land where they are dropped, and other texts nowhere', () => {
  const { comp, editor, notices, imports } = open()
  const { dropLibraryItem } = useMediaAdding(editor, notices, imports)
  const main = comp.mainTrack
  if (!main) throw new Error('no main layer')
  const media = { orgFileId: 'song', mimeType: 'audio/mpeg', durationMs: 2000 }
  // One whole tile, then JSON null, a file without media, and text that isn't JSON. Only the first
  // may leave a clip.
  for (const data of [JSON.stringify({ kind: 'file', media }), 'null', '{"kind":"file"}', 'words']) {
    dropLibraryItem({ track: main, atMs: -20, data })
  }
  expect(comp.composition.clips).toMatchObject([{ orgFileId: 'song', startMs: 0, durationMs: 2000 }])
  // The tile was dropped on the main video layer, yet a sound moves to a sound layer.
  expect(comp.trackKindOf(comp.composition.clips[0]?.trackId ?? '')).toBe('audio')
})

test('tiles clicked one after another line up in that order, from where the playhead stands', () => {
  const { comp, editor, notices, imports } = open()
  const { addShelfItemAtPlayhead } = useMediaAdding(editor, notices, imports)
  const click = (orgFileId: string) =>
    addShelfItemAtPlayhead({ orgFileId, mimeType: 'video/mp4', durationMs: 3000, label: orgFileId })
  const story = () => comp.clipsOf(comp.mainTrack?.id ?? '').map(({ label }) => label)
  click('a')
  click('b')
  click('c')
  expect(story()).toEqual(['a', 'b', 'c'])
  // Takes "c" away while its id stays in the row. The next click must pass over it and follow "b".
  comp.undo()
  click('d')
  expect(story()).toEqual(['a', 'b', 'd'])
  // A moved playhead starts a new row, so "e" goes in between "a" and "b", and "f" follows "e"
  // instead of "d".
  editor.playback.seek(3100) // near the start of "b"
  click('e')
  click('f')
  expect(story()).toEqual(['a', 'e', 'f', 'b', 'd'])
})

test('sound clicked while a song plays begins at the playhead, on a layer of its own', () => {
  const { comp, editor, notices, imports } = open()
  const { addShelfItemAtPlayhead } = useMediaAdding(editor, notices, imports)
  const click = (orgFileId: string, durationMs: number) =>
    addShelfItemAtPlayhead({ orgFileId, mimeType: 'audio/mpeg', durationMs, label: orgFileId })
  click('song', 60_000)
  editor.playback.seek(5000)
  click('bell', 1000)
  click('gong', 1000)
  // The bell starts at the playhead, not after the song, because the seek began a new row. The
  // gong follows the bell: 5000 + 1000 = 6000.
  expect(comp.composition.clips).toMatchObject([{ startMs: 0 }, { startMs: 5000 }, { startMs: 6000 }])
  const [song, bell, gong] = comp.composition.clips.map(({ trackId }) => trackId)
  // The song fills its layer until 60 000, so the bell needs another one, and the gong stays on
  // the bell's.
  expect([bell === song, bell === gong]).toEqual([false, true])
})

test('the library fills the selected slots of a template one after another, and the one under a drop', () => {
  const { comp, editor, notices, imports } = open()
  const { addShelfItemAtPlayhead, dropLibraryItem } = useMediaAdding(editor, notices, imports)
  const tracks = [{ id: 'm', kind: 'video', label: 'Video', isMain: true }]
  const slot = { kind: 'media', label: 'View' }
  const slots = ['a', 'b', 'c'].map((id, index) => {
    return { id, trackId: 'm', sourceType: 'file', startMs: index * 2000, durationMs: 2000, slot }
  })
  comp.loadComposition({ width: 1080, height: 1920, fps: 30, tracks, clips: slots })
  const photo = (orgFileId: string) => ({ orgFileId, mimeType: 'image/png', label: orgFileId })

  const main = comp.mainTrack
  if (!main) throw new Error('no main layer')
  // 2500 lies in the middle slot, which runs from 2000 to 4000. Filling it selects the first slot
  // still open, so the next click fills "a" and the one after it "c".
  dropLibraryItem({ track: main, atMs: 2500, data: JSON.stringify({ kind: 'file', media: photo('lake') }) })
  addShelfItemAtPlayhead(photo('hut'))
  addShelfItemAtPlayhead(photo('peak'))
  expect(comp.clipsOf('m').map(({ label }) => label)).toEqual(['hut', 'lake', 'peak'])
})

test('music that can’t be fetched is not added, and told', async () => {
  // The two ways of failing, a rejection and a null answer, must look the same to the user.
  const fetched = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce(null)
  const { comp, editor, imports, notices, run, toasts } = open({ resolveTrackUrl: fetched })
  const { addMusicTrack } = run(() => useMediaAdding(editor, notices, imports))
  const track = { trackId: 'calm', name: 'Calm', durationSeconds: 5 }
  await addMusicTrack(track)
  await addMusicTrack(track)
  expect(comp.composition.clips).toEqual([])
  fetched.mockResolvedValueOnce('blob:calm')
  await addMusicTrack(track)
  expect(comp.composition.clips).toMatchObject([{ srcUrl: 'blob:calm', durationMs: 5000 }])
  const told = '“Calm” couldn’t be loaded — try again'
  expect(toasts).toEqual([told, told, '♫ Calm added'])
})
