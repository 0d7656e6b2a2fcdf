// @vitest-environment node
import { expect, test } from 'vitest'
import { installEditorShell } from '../../../services/editorShell'
import { startApiServer, type SeenRequest, type TestAnswer } from '../../../services/testing/apiServer'
import { initialDestinations, type ExportDestinations } from '../exportDestinations'
import { deliveryOutcome } from '../exportResult'
import type { FilmHome, RenderedVideo } from '../renderState'
import { deliver } from './deliver'
import type { DeliveryOrder } from './order'
import { replacePostVideo } from './replacePostVideo'
import { createReport } from './report'

/**
 * The film that the cloud already holds. Its fileId is set, so uploadRender answers true without
 * sending anything, and localVariants is empty, so uploadVersions has nothing to do either.
 */
const inCloud: RenderedVideo = {
  where: 'cloud',
  generatedUrl: null,
  streamPath: null,
  generatedSizeBytes: 4,
  extension: 'mp4',
  localVariants: [],
  fileId: 'render',
  cloudVariants: [{ aspectKey: '9:16', orgFileId: 'tall' }],
  missingVariants: [],
  isDelivered: false,
  savedRenderId: null,
  madeAtMs: 1,
}
/**
 * The same film made on this device. With fileId null, uploadRender has to fetch the film and
 * upload it before anything else can use it, and fetch reads data: addresses without a server.
 */
const here: RenderedVideo = {
  ...inCloud,
  where: 'local',
  generatedUrl: 'data:video/mp4,film',
  fileId: null,
  cloudVariants: [],
  localVariants: [
    {
      key: '9:16',
      path: '/tall.mp4',
      previewUrl: 'data:video/mp4,tall',
      width: 9,
      height: 16,
      sizeBytes: 4,
    },
  ],
}

/**
 * The blank entry between the commas is deliberate: splitting gives three pieces, trimming leaves
 * one of them empty, and postOf drops it, so only "sea" and "sun" are sent.
 */
const post = { selected: true, title: 'Trip', description: '', tags: ' sea, , sun ' }

/** Answers by the end of the path. */
async function withCloud(answers: Record<string, TestAnswer>) {
  // The answers are looked up anew at each request, so a test can change its record between two
  // tries and the next request sees the change.
  const { apiBase, requests } = await startApiServer(({ method, path }) => {
    // A POST to /organizations/org/files?x=1 becomes "POST files": the workspace part and the
    // query are dropped, so tests can name an endpoint briefly.
    const key = `${method} ${path.replace('/organizations/org/', '').split('?')[0]}`
    // A request the test did not foresee fails with its own key in the message, which shows what
    // has to be added to the record.
    return answers[key] ?? { status: 404, body: { error: `no ${key}` } }
  })
  installEditorShell({ platform: 'desktop', connection: { apiBase, orgId: 'org' }, capabilities: {} })
  const bodies = (end: string) => requests.filter(({ path }) => path.endsWith(end)).map(bodyOf)
  // The video is copied because uploadRender and fileRender write a new fileId into it. Without
  // the copy, one test's upload would leave the shared fixture looking as if it were in the cloud.
  const order = (
    rendered: RenderedVideo,
    patch: Partial<ExportDestinations>,
    home: Partial<FilmHome> = {},
  ): DeliveryOrder => ({
    rendered: { ...rendered },
    destinations: { ...initialDestinations({ target: rendered.where }), ...patch },
    defaultFileName: 'Trip',
    orgId: 'org',
    home: { fileTarget: null, defaultFolderId: null, defaultScopeType: null, defaultScopeId: null, ...home },
    onStage: () => undefined,
  })
  return { bodies, order, requests }
}
const bodyOf = ({ body }: SeenRequest) => JSON.parse(body)
const lines = (rows: { ok: boolean; label: string; error?: string }[]) =>
  rows.map(({ ok, label, error }) => `${ok ? '✓' : '✗'} ${label}${error ? `: ${error}` : ''}`)

/**
 * An order for a local video saves to the device by default; this patch switches that off, so the
 * rows hold only what happened in the cloud.
 */
const noDevice = { device: { enabled: false } }

// The upload writes the row with the key "file", and deliver skips fileRender when it finds that
// row. So the film is not filed a second time, and publishRender posts the id that the upload
// returned.
test('a render of this device is uploaded once, with its versions, and posted from there', async () => {
  const upload = { body: { file: { id: 'uploaded' } } }
  const publish = {
    body: { data: [{ socialAccountId: 'a', ok: true, displayName: 'Ada', warning: 'no tags' }] },
  }
  const { order, requests, bodies } = await withCloud({
    'POST files': upload,
    'POST video-editor/export/publish': publish,
  })
  // Taken from a cloud start because there the workspace file is enabled, while a local one begins
  // with the device alone.
  const { file } = initialDestinations({ target: 'cloud' })
  const wanted = order(here, { ...noDevice, file, socials: [{ accountId: 'a', ...post }] })
  expect(lines(await deliver(wanted))).toEqual([
    '✓ Uploaded “Trip.mp4” to your files',
    '✓ Uploaded “Trip-9x16.mp4”',
    '✓ Published to Ada — no tags',
  ])
  // One request for the film and one for its 9:16 version; publishing refers to the id and sends
  // no file.
  expect(requests.filter(({ path }) => path.endsWith('/files'))).toHaveLength(2)
  expect(bodies('publish')).toEqual([
    {
      orgFileId: 'uploaded',
      destinations: [{ socialAccountId: 'a', title: 'Trip', description: '', tags: ['sea', 'sun'] }],
      requestId: expect.any(String),
    },
  ])
})

// The name is 150 letters long, and 海 takes three bytes in UTF-8 where x takes one, so both kinds
// of length are tried. The name must be cut before the shape is appended, or both files would end
// up with the same name.
test.each(['x', '海'])('the shapes of a film with a long name in %s are files of their own', async letter => {
  const { order } = await withCloud({})
  const names: string[] = []
  // Has to come after withCloud, which installs a shell of its own without downloadToDevice.
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: {},
    async downloadToDevice({ suggestedName }) {
      names.push(suggestedName)
      return { outcome: 'saved', path: `/${suggestedName}`, sizeBytes: 1 }
    },
  })
  const [tall] = here.localVariants
  const film = {
    ...here,
    generatedUrl: 'tovu-local://film',
    localVariants: tall ? [{ ...tall, previewUrl: 'tovu-local://tall' }] : [],
  }
  await deliver({ ...order(film, {}), defaultFileName: letter.repeat(150) })
  // The back-reference demands one repeated letter right up to the ending, so the suffix -9x16
  // must have survived the cut whole.
  expect(names).toEqual([expect.stringMatching(/^(.)\1+\.mp4$/), expect.stringMatching(/^(.)\1+-9x16\.mp4$/)])
})

// A failed row that is not final is dropped by createReport, so the second try starts without it.
// The fileId is still null, because it is assigned only once an upload has succeeded.
test('a failed upload ends the delivery; a second try begins with it', async () => {
  const answers: Record<string, TestAnswer> = { 'POST files': { status: 413, body: { error: 'No room.' } } }
  const { order } = await withCloud(answers)
  const wanted = order(here, { ...noDevice, socials: [{ accountId: 'a', ...post }] })
  const rows = await deliver(wanted)
  expect(lines(rows)).toEqual(['✗ Upload the render: No room.'])

  answers['POST files'] = { body: { file: { id: 'uploaded' } } }
  const refused = { status: 502, body: { error: 'The platforms are out of reach.' } }
  answers['POST video-editor/export/publish'] = refused
  // The second call is given the first one's rows, yet the failed upload does not reappear. The
  // upload now works and publishing fails on its own line.
  expect(lines(await deliver(wanted, rows))).toEqual([
    '✓ Uploaded “Trip.mp4” so it can publish',
    '✗ Social destinations: The platforms are out of reach.',
  ])
})

// A source that may be written to is replaced, and the folder is then null although the home names
// one. A readonly source leads to a new file, which falls back to the default folder.
test.each([
  { readonly: false, mode: 'replace', targetOrgFileId: 'source', folderId: null },
  { readonly: true, mode: 'new', targetOrgFileId: null, folderId: 'folder' },
])('a cloud render and a source file with readonly $readonly: $mode', async ({ readonly, ...expected }) => {
  const fileTarget = { orgFileId: 'source', fileName: 'Source.mp4', readonly }
  const saved = {
    orgFileId: 'saved',
    fileName: 'Trip.mp4',
    variantFiles: [{ orgFileId: 't', fileName: 'T.mp4' }],
  }
  const { order, bodies } = await withCloud({ 'POST video-editor/export/files': { body: { data: saved } } })
  const { file } = initialDestinations({ target: 'cloud', sourceFile: fileTarget })
  const rows = await deliver(order(inCloud, { file }, { fileTarget, defaultFolderId: 'folder' }))
  expect(lines(rows)).toEqual([
    expected.mode === 'replace' ? '✓ Replaced “Trip.mp4”' : '✓ Saved “Trip.mp4” to your files',
    '✓ Saved “T.mp4”',
  ])
  expect(bodies('export/files')).toMatchObject([
    { ...expected, variants: [{ orgFileId: 'tall', suffix: '9x16' }] },
  ])
})

// No failure here stops the delivery: the film has a fileId, so uploadRender succeeds without a
// row and the later steps run. The cloud versions are emptied because each would add a device line
// of its own.
test('each place fails on its own line, and the others are still tried', async () => {
  const { order } = await withCloud({
    'POST video-editor/export/files': { status: 409, body: { error: 'That folder is gone.' } },
    'POST video-editor/export/publish': {
      body: { data: [{ socialAccountId: 'a', ok: false, displayName: 'Ada', error: 'Too long.' }] },
    },
  })
  const { file } = initialDestinations({ target: 'cloud' })
  const everywhere = { device: { enabled: true }, file, socials: [{ accountId: 'a', ...post }] }
  expect(lines(await deliver(order({ ...inCloud, cloudVariants: [] }, everywhere)))).toEqual([
    '✗ Trip.mp4: Could not write the file',
    '✗ Tovu Files: That folder is gone.',
    '✗ Ada: Too long.',
  ])
})

// publishRender writes a row only for the answers it gets from postVideo, so an account left out
// of the cloud's reply must still come back as one that is not ok.
test('an account of which the cloud says nothing is not done', async () => {
  const { order } = await withCloud({
    'POST video-editor/export/publish': { body: [{ socialAccountId: 'a', ok: true, displayName: 'Ada' }] },
    'GET video-editor/destinations': { body: [{ id: 'b', platform: 'x', name: 'Ben' }] },
  })
  const socials = ['a', 'b'].map(accountId => ({ accountId, ...post }))
  // A local start leaves the workspace file off, which keeps a filing row out of the result.
  const { file } = initialDestinations({ target: 'local' })
  const rows = await deliver(order(inCloud, { ...noDevice, file, socials }))
  expect(lines(rows)).toEqual(['✓ Published to Ada', expect.stringMatching(/^✗ Ben: .*may be out already/)])
  expect(deliveryOutcome(rows)).toBe('partly')
})

test('the video of a post is replaced by one that the cloud has, or not at all', async () => {
  const target = { variantId: 'v', oldOrgFileId: 'old' }
  const answers: Record<string, TestAnswer> = {
    'PUT content/variants/v/media/replace': { body: { data: {} } },
  }
  const { order, bodies } = await withCloud(answers)
  const first = createReport()
  // No answer is set for the upload yet, so it gets the 404, and the post must keep its old video:
  // no replace request may go out.
  await replacePostVideo(order(here, noDevice), target, first)
  expect(first.rows[0]).toMatchObject({ key: 'upload', ok: false })
  expect(bodies('media/replace')).toEqual([])

  // Now the upload succeeds. The new order starts from a fresh copy with fileId null, and the
  // uploaded id is sent as the replacement.
  answers['POST files'] = { body: { file: { id: 'uploaded' } } }
  const second = createReport()
  await replacePostVideo(order(here, noDevice), target, second)
  expect(second.find('variant')?.ok).toBe(true)
  expect(bodies('media/replace')).toEqual([{ oldOrgFileId: 'old', newOrgFileId: 'uploaded' }])
})
