/*
 * Lists the workspaces of the caller's account and adds new ones to it.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { type App, fields, text } from '../shapes'
import { addWorkspace, workspacesOf } from './records'

export function workspaceRoutes(app: App, cloud: Cloud): void {
  app.get('/organizations', ({ caller }) => workspacesOf(cloud, caller.accountId))

  app.post(
    '/organizations',
    { schema: { body: fields({ name: text({ max: 100 }) }) } },
    ({ caller, body }) => {
      const name = body.name.trim()
      // A name of blanks alone passes as text but is empty once trimmed, so it ends here.
      if (!name) throw new Refusal(422, 'Give the workspace a name.')
      return addWorkspace(cloud, caller.accountId, name)
    },
  )
}
