// @vitest-environment node
import { expect, test } from 'vitest'
import { installEditorShell } from './editorShell'
import { orderRender } from './orderRender'
import { postVideo } from './postVideo'
import { startApiServer, type TestAnswer } from './testing/apiServer'

/** A cloud that answers these paths below the workspace; tests change them as they go. */
async function cloudWith(answers: Record<string, () => TestAnswer>) {
  const { apiBase, requests } = await startApiServer(({ method, path }) => {
    // Shortens the path to what the tests list: a POST to
    // '/organizations/org/video-editor/export/publish' becomes 'POST export/publish'.
    const key = `${method} ${path.replace('/organizations/org/video-editor/', '')}`
    // Looked up at each request, so a test can swap an answer midway. Paths that it doesn't list
    // get a 404.
    return answers[key]?.() ?? { status: 404 }
  })
  installEditorShell({ platform: 'desktop', connection: { apiBase, orgId: 'org' }, capabilities: {} })
  // Reads the request log when called, and only its POSTs, since the listing requests carry no
  // order id.
  const ids = () =>
    requests.filter(({ method }) => method === 'POST').map(({ body }) => JSON.parse(body).requestId as string)
  return { answers, ids }
}

const lost = (): TestAnswer => ({ isLost: true })
const request = {
  orgFileId: 'film',
  destinations: [{ socialAccountId: 'a' }, { socialAccountId: 'b' }],
}
const posted = ['a', 'b'].map(socialAccountId => ({ socialAccountId, ok: true }))

test('a post carries one id until the cloud has answered it', async () => {
  const { answers, ids } = await cloudWith({ 'POST export/publish': lost })
  const first = await postVideo('org', request)
  expect(first).toMatchObject({ data: null, error: expect.stringContaining('may be out already') })
  answers['POST export/publish'] = () => ({ body: posted })
  expect((await postVideo('org', request)).data).toEqual(posted)
  await postVideo('org', request) // on purpose, once more
  // The first answer is lost, so the second try repeats its id. That one is answered, which frees
  // the id, and the third post counts as a new order.
  const [id, repeated, next] = ids()
  expect(id).toBeTruthy()
  expect(repeated).toBe(id)
  expect(next).not.toBe(id)
})

// A 502 without an error message of the API may come from a gateway, after the post went out. With
// such a message, or with a 403, it is a refusal and its own words are shown. A success whose body
// isn't the expected list leaves the outcome open too.
test.each([
  { answer: { status: 502, body: '<html>' }, says: /may be out already/ },
  { answer: { status: 502, body: { error: 'The platforms are down.' } }, says: /^The platforms are down/ },
  { answer: { status: 403, body: { error: 'Not allowed.' } }, says: /^Not allowed/ },
  { answer: { body: { queued: true } }, says: /may be out already/ },
])('$answer is no success', async ({ answer, says }) => {
  await cloudWith({ 'POST export/publish': () => answer })
  expect(await postVideo('org', request)).toMatchObject({ data: null, error: expect.stringMatching(says) })
})

test('an account that the answer leaves out has an outcome too, under its name', async () => {
  await cloudWith({
    'POST export/publish': () => ({ body: posted.slice(0, 1) }),
    'GET destinations': () => ({ body: [{ id: 'b', platform: 'youtube', name: 'Ada' }] }),
  })
  const { data } = await postVideo('org', request)
  expect(data).toMatchObject([{ ok: true }, { socialAccountId: 'b', ok: false, displayName: 'Ada' }])
})

test.each([
  { case: 'is found at once', isListLost: false },
  { case: 'is found at the next try, which may have other pictures', isListLost: true },
])('a render whose answer got lost $case', async ({ isListLost }) => {
  // The earlier render has the same project name, so the name alone can't tell which one is new;
  // the ids listed before the order do.
  const jobs = [{ id: 'old', projectName: 'Trip' }]
  const list = () => ({ body: jobs })
  const { answers, ids } = await cloudWith({
    'GET render-jobs': list,
    'POST render-jobs'() {
      jobs.unshift({ id: 'new', projectName: 'Trip' })
      // The list still works before the order and fails only afterwards, so the render that has
      // begun can't be found in the same try.
      if (isListLost) answers['GET render-jobs'] = lost
      return lost()
    },
  })
  const order = (overlayPackKey: string) =>
    orderRender('org', {
      payload: { width: 1920, overlayPackKey },
      tier: 'normal',
      emailOnComplete: false,
      projectName: 'Trip',
    })
  const first = await order('pack-1')
  answers['GET render-jobs'] = list
  // The second order differs only in `overlayPackKey`, which is left out when orders are compared.
  // It therefore gets the earlier request id and, with it, the renders known before the first try.
  const found = isListLost ? await order('pack-2') : first
  expect(first.data === null).toBe(isListLost)
  expect(found.data).toEqual({ id: 'new' })
  // Even with two tries there is one POST, because the second finds the new render in the list
  // before it would send again.
  expect(ids()).toHaveLength(1)
})
