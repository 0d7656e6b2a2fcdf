import { type Caller, callerOf } from './accounts/sessions'
import type { Cloud } from './cloud'
import { Refusal } from './refusal'
import type { AnyRequest, App } from './shapes'

declare module 'fastify' {
  interface FastifyRequest {
    /** Who asks; set on every route that needs an account. */
    caller: Caller
    /** The workspace of the address; set once the caller is known to belong to it. */
    workspaceId: string
  }
}

export function bearerOf(request: AnyRequest): string {
  return /^Bearer +(.+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
}

/** Registers routes that only a signed-in person may use. */
export function forAccounts(app: App, cloud: Cloud, routes: (inner: App) => void): void {
  void app.register((inner: App, _options, done) => {
    inner.addHook('onRequest', (request, _reply, next) => {
      const caller = callerOf(cloud, bearerOf(request))
      if (caller) request.caller = caller
      next(caller ? undefined : new Refusal(401, 'Please sign in.'))
    })
    routes(inner)
    done()
  })
}

/** Registers routes below `/organizations/{org}`, open to members of that workspace alone. */
export function forMembers(app: App, cloud: Cloud, routes: (inner: App) => void): void {
  forAccounts(app, cloud, signedIn => {
    void signedIn.register(
      (inner: App, _options, done) => {
        inner.addHook('onRequest', (request, _reply, next) => {
          const { org } = request.params as { org: string }
          request.workspaceId = org
          next(isMember(cloud, request.caller.accountId, org) ? undefined : notMember())
        })
        routes(inner)
        done()
      },
      { prefix: '/organizations/:org' },
    )
  })
}

export function isMember(cloud: Cloud, accountId: string, workspaceId: string): boolean {
  return (
    cloud.db.get('SELECT 1 FROM members WHERE accountId = ? AND workspaceId = ?', accountId, workspaceId) !==
    undefined
  )
}

/** The same for a workspace of others and for one that doesn't exist. */
const notMember = () => new Refusal(403, 'You are not a member of this workspace.')
