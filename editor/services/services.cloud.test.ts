// @vitest-environment-options { "url": "http://app.localhost/" }
import { expect, test, vi } from 'vitest'
import { password, testCloud } from '../../cloud/testing/testCloud'
import { openEditorPage, sharedStorage } from './testing/editorPage'

type Cloud = Awaited<ReturnType<typeof testCloud>>

/** A window of the application, at its sign-in. */
async function openWindow({ baseUrl }: Cloud, storage = sharedStorage()) {
  const app = { slug: 'tovu-mallo-desktop', version: '1.0.0' }
  const page = await openEditorPage({ app, storage, connection: { apiBase: baseUrl, auth: {} } })
  page.account.configureAuth({}, baseUrl)
  const auth = page.account.useEditorAuth()
  // Picks up a session that the storage already holds; with none, the window stays at its sign-in.
  await auth.restore()
  const [{ FilesApi }, { VideoEditorApi }, { useSecureMedia }] = await Promise.all([
    import('./filesApi'),
    import('./videoEditorApi'),
    import('./secureMedia'),
  ])
  return { ...page, auth, storage, FilesApi, VideoEditorApi, media: useSecureMedia() }
}

async function signedUp(cloud: Cloud) {
  const page = await openWindow(cloud)
  const email = 'ada@example.com'
  const form = { firstName: 'Ada', lastName: '', email, password, passwordConfirmation: password }
  await page.auth.createAccount({ ...form, companyName: 'Ada Films' })
  await page.auth.confirmEmail(cloud.codeFor(email))
  // Comparing step and error together puts the error's text into the failure when the sign-up did
  // not get through.
  expect([page.auth.step.value, page.auth.error.value]).toEqual(['ready', ''])
  return { ...page, email, org: page.auth.activeOrgId.value ?? '' }
}

test('an account is made, resumes in the next window, and ends for both at sign-out', async () => {
  const cloud = await testCloud()
  const first = await signedUp(cloud)
  expect(first.auth.organizations.value.map(({ name }) => name)).toEqual(['Ada Films'])

  // No sign-in here: the stored session alone has to bring this window to `ready`, in the same
  // organization.
  const second = await openWindow(cloud, first.storage)
  expect([second.auth.step.value, second.auth.activeOrgId.value]).toEqual(['ready', first.org])

  await first.auth.signOut()
  expect(first.auth.step.value).toBe('signIn')
  // The second window is not told of the sign-out directly, so each try sends a request. Its
  // answer is ignored; what counts is that the window then falls back to its sign-in.
  await vi.waitFor(async () => {
    await second.VideoEditorApi.listRenderJobs(first.org)
    expect(second.auth.step.value).toBe('signIn')
  })
  expect([second.auth.reauth.value, second.auth.user.value]).toEqual([null, null]) // nothing of hers stays there
  // A wrong password must leave the window usable, so the right one is tried straight after it.
  await second.auth.signIn(first.email, 'wrong')
  expect(second.auth.error.value).toBe('That email and password don’t match.')
  await second.auth.signIn(first.email, password)
  expect(second.auth.step.value).toBe('ready')
})

test('two windows stay signed in while their tokens are renewed in turn', async () => {
  const cloud = await testCloud()
  const first = await signedUp(cloud)
  const second = await openWindow(cloud, first.storage)
  for (let hour = 0; hour < 4; hour++) {
    // One hour in milliseconds, passed on the cloud's clock. Both windows therefore start each of
    // the four rounds with an expired token.
    cloud.wait(3_600_000) // past the life of every access token
    // Sent together, so that both windows need a new token at about the same time while sharing
    // one storage.
    const answers = await Promise.all(
      [first, second].map(page => page.FilesApi.list(first.org, { scope: 'org' })),
    )
    expect(answers.map(({ status }) => status)).toEqual([200, 200])
  }
  expect([first.auth.step.value, second.auth.step.value]).toEqual(['ready', 'ready'])
})

test('a file is uploaded, found, read and binned', async () => {
  const cloud = await testCloud()
  const { FilesApi, media, org } = await signedUp(cloud)
  // Six characters 50,000 times make 300,000 bytes, all of which are compared after the download.
  const file = new File(['hello '.repeat(50_000)], 'note.txt', { type: 'text/plain' })
  const place = { scope: 'org', folderPath: 'Notes/2024' } as const
  const uploaded = await FilesApi.uploadWithProgress(org, file, place, () => undefined).promise
  expect(uploaded).toMatchObject({ error: null, data: { file: { displayName: 'note.txt' } } })
  const { id = '', streamPath = '' } = uploaded.data?.file ?? {}

  // The file lies two folders down, in `Notes/2024`, so a list that starts at the top finds it
  // only with `recursive`.
  const found = await FilesApi.list(org, { scope: 'org', recursive: true })
  expect(found.data?.files.map(listed => listed.id)).toEqual([id])
  const address = media.getSecureUrl(streamPath)
  // `getAuthHeaders` does not wait: it gives no headers when the connection answers with a
  // promise, so this read relies on a token being ready.
  const read = await fetch(address, { headers: media.getAuthHeaders() })
  expect(await read.text()).toBe(await file.text())

  expect((await FilesApi.delete(org, id)).error).toBeNull()
  // Deleting only moves the file to the bin, where it has to be found before the bin is emptied.
  expect((await FilesApi.listRecycleBin(org)).data?.files).toHaveLength(1)
  expect((await FilesApi.emptyRecycleBin(org)).error).toBeNull()
  expect((await FilesApi.getUsage(org)).data).not.toBeNull()
})
