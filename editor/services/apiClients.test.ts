// @vitest-environment node
import { expect, test } from 'vitest'
import { ContentApi } from './contentApi'
import { installEditorShell } from './editorShell'
import { buildUploadForm, FilesApi } from './filesApi'
import { startApiServer } from './testing/apiServer'
import { VideoEditorApi } from './videoEditorApi'

/**
 * Must run before the client call, since ApiHandler refuses a relative path while no shell is
 * installed. The returned list is still empty at that point and fills as calls arrive, so tests
 * read it afterwards.
 */
async function serving(body: unknown) {
  const { apiBase, requests } = await startApiServer(() => ({ body }))
  installEditorShell({ platform: 'desktop', capabilities: {}, connection: { apiBase, auth: 'token' } })
  return requests
}

// Each row holds the method, the path below `/organizations` and the call that should produce
// them. In a query a space becomes `+` and a real plus `%2B`, and an empty `q` is left out. In a
// path, an id with slashes stays one escaped part, while `..` turns into `-` because escaping
// alone would not stop it from being resolved.
test.each<[string, string, () => Promise<unknown>]>([
  [
    'GET',
    '/o/files?scope=org&recursive=false',
    () => FilesApi.list('o', { scope: 'org', folderId: null, recursive: false }),
  ],
  ['GET', '/o/files/recycle-bin', () => FilesApi.listRecycleBin('o')],
  ['GET', '/o/storage/recents?limit=30', () => FilesApi.getRecents('o')],
  ['GET', '/o/storage/search?q=a+b&limit=5', () => FilesApi.searchStorage('o', 'a b', { limit: 5 })],
  [
    'DELETE',
    '/o/video-editor/video-projects/p/lease?clientId=a%2Bb',
    () => VideoEditorApi.releaseProjectLease('o', 'p', 'a+b'),
  ],
  ['GET', '/o/video-editor/render-jobs', () => VideoEditorApi.listRenderJobs('o')],
  ['GET', '/o/video-editor/render-jobs?active=1', () => VideoEditorApi.listRenderJobs('o', true)],
  ['GET', '/o/content/music-tracks?v=2&mood=calm', () => ContentApi.listMusicTracks('o', 'calm')],
  [
    'GET',
    '/o/content/music-tracks?v=2&limit=200',
    () => ContentApi.listMusicTracks('o', { q: '', limit: 200 }),
  ],
  [
    'GET',
    '/o/files/..%2F..%2Faccount%2Fsessions%3Fa%3D',
    () => FilesApi.get('o', '../../account/sessions?a='),
  ],
  ['DELETE', '/o/video-editor/video-projects/-', () => VideoEditorApi.deleteProject('o', '..')],
  ['GET', '/o/content/music-tracks/a%2Fb', () => ContentApi.getMusicTrack('o', 'a/b')],
])('%s %s', async (method, path, call) => {
  const requests = await serving({})
  await call()
  // Matching against a list of one also fails when a call sends a second request.
  expect(requests).toMatchObject([{ method, path: `/organizations${path}` }])
})

// A `data` member is unwrapped only when it holds something: `{ data: null }` comes back whole,
// just as a body without that member does.
test.each([
  { body: { data: { id: 1 } }, data: { id: 1 } },
  { body: { id: 1 }, data: { id: 1 } },
  { body: { data: null }, data: { data: null } },
])('$body is answered as $data', async ({ body, data }) => {
  await serving(body)
  expect(await VideoEditorApi.getRenderJob('o', 'j')).toEqual({ data, status: 200, error: null })
})

const track = { trackId: 't', name: 'Tune' }
// The server may answer with a bare list or with a record that has `tracks`. The bare list gets a
// null cursor and `serverFiltered: false`; the record keeps its cursor and counts as filtered.
test.each([
  { body: { data: [track] }, page: { tracks: [track], nextCursor: null, serverFiltered: false } },
  {
    body: { data: { tracks: [], nextCursor: 'c' } },
    page: { tracks: [], nextCursor: 'c', serverFiltered: true },
  },
])('music comes as a page from $body', async ({ body, page }) => {
  await serving(body)
  expect((await ContentApi.listMusicTracks('o')).data).toEqual(page)
})

test('an upload names only what is known of its place', () => {
  // The null `scopeId` and the empty `folderPath` must leave no field behind, not even an empty
  // one. The keys are compared in order, so the file has to stay first.
  const place = { scope: 'org', scopeId: null, folderPath: '', displayName: 'Take 1' } as const
  const form = buildUploadForm(new Blob(['x']), place)
  expect([...form.keys()]).toEqual(['file', 'scope', 'displayName'])
})

test('a project file is uploaded under a name', async () => {
  const requests = await serving({})
  await VideoEditorApi.openProjectUpload('o', new Uint8Array([1, 2]))
  // Raw bytes carry no file name, so the name has to show up in the multipart text that the server
  // received.
  expect(requests[0]?.body).toContain('name="file"; filename="project.tmvx"')
})
