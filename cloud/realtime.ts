/*
 * Lets a page listen to channels in two steps: it opens a stream under a `uid` of its choice, then
 * subscribes that `uid` to channels in requests that carry a token. `mayHear` decides from the
 * channel name and the session whether a subscription is allowed, and `cloud.channels` joins the
 * two by `uid`.
 */
import { bearerOf, isMember } from './access'
import { callerOf, sessionCaller } from './accounts/sessions'
import type { Cloud } from './cloud'
import { Refusal } from './refusal'
import { type App, fields, text } from './shapes'

/** Channels are named `org/{workspace}/…`, for the members of a workspace, or `account/{person}/…`. */
export function mayHear(cloud: Cloud, sessionId: string, channel: string): boolean {
  const caller = sessionCaller(cloud, sessionId)
  // The closing slash matters: without it, account 'a1' would also match 'account/a10/…'.
  if (caller && channel.startsWith(`account/${caller.accountId}/`)) return true
  // 'org/w1/video-project/p1' gives 'w1'. A name without the second slash gives undefined and is
  // refused.
  const workspaceId = /^org\/([^/]+)\//.exec(channel)?.[1]
  return caller !== null && workspaceId !== undefined && isMember(cloud, caller.accountId, workspaceId)
}

export function realtimeRoutes(app: App, cloud: Cloud): void {
  const uid = text({ min: 16, max: 100 })
  const subscription = fields({ uid, channel: text({ max: 500 }) })

  // An event stream can't carry a token, so it is silent until a signed-in subscription names it.
  app.get('/__transmit/events', { schema: { querystring: fields({ uid }) } }, (request, reply) =>
    reply
      .type('text/event-stream')
      .header('cache-control', 'no-cache, no-transform')
      .send(cloud.channels.open(request.query.uid)),
  )

  app.post('/__transmit/subscribe', { schema: { body: subscription } }, request => {
    const { uid, channel } = request.body
    const caller = callerOf(cloud, bearerOf(request))
    if (!caller) throw new Refusal(401, 'Please sign in.')
    if (!mayHear(cloud, caller.sessionId, channel))
      throw new Refusal(403, 'You can’t listen to that channel.')
    // The session goes along with the subscription, which ties it to a sign-in and not just to the
    // `uid`.
    cloud.channels.subscribe(uid, channel, caller.sessionId)
    return { ok: true }
  })

  app.post('/__transmit/unsubscribe', { schema: { body: subscription } }, request => {
    cloud.channels.unsubscribe(request.body.uid, request.body.channel)
    return { ok: true }
  })
}
