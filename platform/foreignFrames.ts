import { isOnTheWeb } from './onTheWeb'
import type { Session } from './protocol'

/** Peers are reached without a request that could be judged. */
const withoutPeers = 'delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection'

export interface PausedRequest {
  requestId: string
  frameId: string
  request: { url: string }
}

/** Web addresses in pages of others; what else those may load is told by the pages' own policies. */
export const webRequests = { urlPattern: 'https://*' }

/** Keeps a page that others wrote from reaching this computer and its network. Needs `webRequests` to be paused. */
export async function answerWebRequest(
  session: Session,
  { requestId, request }: PausedRequest,
): Promise<void> {
  const mayGo = await isOnTheWeb(new URL(request.url).hostname)
  if (mayGo) await session.send('Fetch.continueRequest', { requestId })
  else await session.send('Fetch.failRequest', { requestId, errorReason: 'AddressUnreachable' })
}

export const closePeers = (session: Session): Promise<unknown> =>
  session.send('Page.addScriptToEvaluateOnNewDocument', { source: withoutPeers })

/** For a frame that is paused before it loads; lets it run. */
export async function shutIn(session: Session): Promise<void> {
  session.on<PausedRequest>('Fetch.requestPaused', paused => {
    answerWebRequest(session, paused).catch(() => {}) // the frame is gone
  })
  await Promise.all([
    session.send('Page.enable'),
    closePeers(session),
    session.send('Fetch.enable', { patterns: [webRequests] }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ])
}
