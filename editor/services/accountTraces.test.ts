// @vitest-environment node
import { expect, test } from 'vitest'
import { startApiServer } from './testing/apiServer'
import { openEditorPage, sharedStorage } from './testing/editorPage'

test('a deleted account takes along its own records and nobody else’s', async () => {
  const user = { id: 'ada', email: 'ada@example.org' }
  const signedIn = {
    accessToken: 'a',
    refreshToken: 'r',
    user,
    organizations: [{ id: 'films', name: 'Films' }],
  }
  const { apiBase } = await startApiServer(() => ({ body: signedIn }))
  const storage = sharedStorage()
  const { account } = await openEditorPage({ storage, connection: { apiBase, auth: {} } })
  account.configureAuth({}, apiBase)
  await account.useEditorAuth().signIn(user.email, 'pw')
  const [{ findAccountTraces }, { fileKey }] = await Promise.all([
    import('./accountTraces'),
    import('./project/keptKeys'),
  ])

  const text = { fileName: 'film.mp4', errorMessage: 'Too large.' }
  // In each list the first record belongs to the account that signs in and the second to somebody
  // else, because the last loop relies on that order. Each list names its owner differently: the
  // id before the space in `owner`, a mark within `fileId`, or a workspace from the sign-in
  // answer.
  const lists = {
    'tovu-mallo-unfinished-uploads-v1': [
      { id: '1', owner: 'ada films', ...text },
      { id: '2', owner: 'leo studio', ...text },
    ],
    'tovu-mallo-deletions-v1': [
      { fileId: fileKey('trip', user.email), atMs: 1 },
      { fileId: fileKey('trip', 'leo@example.org'), atMs: 1 },
    ],
    'tovu-upload-sessions-v1': [{ orgId: 'films' }, { orgId: 'studio' }],
  }
  for (const [key, list] of Object.entries(lists)) storage.set(key, JSON.stringify(list))
  // The first call notes the person and workspaces while the session still holds them, so signing
  // in must come before it. The second call does the removing.
  await findAccountTraces()()
  for (const [key, [, others]] of Object.entries(lists))
    expect(JSON.parse(storage.get(key) ?? ''), key).toEqual([others])
})
