/*
 * Follows one event stream through a refused subscription, an accepted one, a save and a take-over
 * of the lease. The stream and the subscription are separate requests joined by the same `uid`,
 * and events are read strictly in order, so an unexpected one would fail the next check.
 */
import { expect, test } from 'vitest'
import { type Person, testCloud } from './testing/testCloud'

test('a page hears saves and take-overs of projects in its own workspaces only', async () => {
  const cloud = await testCloud()
  const [ann, bob] = [await cloud.person('ann'), await cloud.person('bob')]
  // The stream routes lie outside the API prefix.
  const origin = cloud.baseUrl.replace('/api/v1', '')
  const uid = crypto.randomUUID()
  const events = await listen(`${origin}/__transmit/events?uid=${uid}`)
  const project = { projectName: 'Trip', composition: {}, clientId: 'laptop' }
  const at = '~/video-editor/video-projects'
  const { fileId } = (await ann.send('POST', at, project)).body.data
  const channel = `org/${ann.org}/video-project/${fileId}`
  const subscribe = async (person: Person) =>
    (await person.send('POST', `${origin}/__transmit/subscribe`, { uid, channel })).status
  expect(await subscribe(bob)).toBe(403)
  await ann.send('PUT', `${at}/${fileId}`, project) // nobody listens yet
  expect(await subscribe(ann)).toBe(200)

  // Both saves carry the same composition and so the same hash; `updatedAt` is what ties the event
  // to this one.
  const saved = (await ann.send('PUT', `${at}/${fileId}`, project)).body.data
  // Taking a free lease sends no event: the one after the save is already the take-over.
  await ann.send('POST', `${at}/${fileId}/lease`, { clientId: 'laptop', deviceLabel: 'a' })
  await ann.send('POST', `${at}/${fileId}/lease`, { clientId: 'phone', deviceLabel: 'b', takeover: true })
  expect(await events.next()).toEqual({
    channel,
    payload: {
      type: 'video-project:saved',
      data: { clientId: 'laptop', contentHash: saved.contentHash, updatedAt: saved.savedAt },
    },
  })
  expect((await events.next()).payload).toEqual({
    type: 'video-project:lease-taken',
    data: { takenFrom: 'laptop', by: { deviceLabel: 'b' } },
  })
})

async function listen(url: string) {
  const response = await fetch(url, { headers: { origin: 'http://app.localhost' } })
  expect(response.headers.get('access-control-allow-credentials')).toBe('true')
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader()
  // Holds text that was read but not used yet, since a chunk may end inside an event or carry
  // several.
  let waiting = ''
  const next = async () => {
    for (;;) {
      // From 'data: 1', a blank line and 'data: 2' it takes 1 and keeps 'data: 2' until its own
      // blank line arrives.
      const [, data, rest] = /data: (.*)\n\n([^]*)/.exec(waiting) ?? []
      if (data !== undefined) {
        waiting = rest ?? ''
        return JSON.parse(data)
      }
      const chunk = await reader?.read()
      if (!chunk || chunk.done) throw new Error('The event stream ended.')
      waiting += chunk.value
    }
  }
  return { next }
}
