/*
 * Serves what signed-in people do with their own account: edit the profile, change the password,
 * look through sign-ins and sessions, and delete everything. The handlers take the account from
 * `caller`, never from the address or body, and read its row afresh through `own`. Changing the
 * password and deleting the account first pass `isConfirmed`, which counts wrong guesses. The two
 * lists share `windowOf` for paging and `countOf` for totals.
 */
import type { Cloud } from '../cloud'
import { eraseWorkspace } from '../files/erase'
import { Refusal } from '../refusal'
import { hashPassword } from '../secrets'
import { type AnyRequest, type App, digits, fields, text } from '../shapes'
import { type AccountRow, accountById, noPassword, profileOf, workspacesOf } from './records'
import { deviceOf } from './device'
import { isPasswordOf } from './passwords'
import { announceEndings, endOtherSessions, endSession } from './sessions'
import { checkNewPassword } from './signIn'

const page = fields({}, { page: digits, limit: digits })
const name = text({ max: 100 })
const password = text({ max: 1000 })

interface SignInRow {
  id: string
  eventType: string
  createdAt: number
  deviceName: string
  deviceHash: string
  ipAddress: string | null
}

interface SessionRow {
  id: string
  deviceHash: string
  createdAt: number
  expiresAt: number
}

/** The signed-in person's own account. */
export function accountRoutes(app: App, cloud: Cloud): void {
  // The row can vanish between the sign-in check and this read, for instance when another request
  // deletes the account; the caller then gets the same status as someone not signed in.
  const own = (accountId: string): AccountRow => {
    const account = accountById(cloud, accountId)
    if (!account) throw new Refusal(401, 'This account no longer exists.')
    return account
  }

  /** Who has no password yet has nothing more to confirm with. */
  const isConfirmed = async (request: AnyRequest, password: string) => {
    const account = own(request.caller.accountId)
    // Without a password the first half decides alone, so no try is counted and no failed sign-in
    // is noted.
    return (
      account.passwordHash === noPassword || (await isPasswordOf(cloud, account, password, deviceOf(request)))
    )
  }

  app.get('/account/profile', ({ caller }) => ({ data: profileOf(cloud, own(caller.accountId)) }))

  app.patch(
    '/account/profile',
    { schema: { body: fields({}, { firstName: name, lastName: name, phone: name, avatarUrl: text() }) } },
    ({ caller, body }) => {
      const account = own(caller.accountId)
      // Defaults step in only for undefined: a field left out keeps its stored value, while an
      // explicit null clears it.
      const { firstName = account.firstName, lastName = account.lastName, phone = account.phone } = body
      // Does the same by hand, because a new address has to be checked and shortened but the
      // stored one must not go through that again.
      const avatar = body.avatarUrl === undefined ? account.avatar : pictureAddress(cloud, body.avatarUrl)
      cloud.db.run(
        'UPDATE accounts SET firstName = ?, lastName = ?, phone = ?, avatar = ? WHERE id = ?',
        firstName,
        lastName,
        phone,
        avatar,
        account.id,
      )
      return { data: profileOf(cloud, own(account.id)) }
    },
  )

  app.post(
    '/account/change-password',
    { schema: { body: fields({ currentPassword: password, password, passwordConfirmation: password }) } },
    async request => {
      const { caller, body } = request
      if (!(await isConfirmed(request, body.currentPassword)))
        throw new Refusal(422, 'Your current password is not right.')
      checkNewPassword(body.password, body.passwordConfirmation)
      const passwordHash = await hashPassword(body.password)
      cloud.db.run('UPDATE accounts SET passwordHash = ? WHERE id = ?', passwordHash, caller.accountId)
      return { ok: true }
    },
  )

  app.get('/account/login-history', { schema: { querystring: page } }, ({ caller, query }) => {
    // Shared by the list and its total, so that both leave out password resets and the pages add
    // up.
    const listed = `FROM signIns WHERE accountId = ? AND eventType <> 'password_reset'`
    // `rowid` settles the order of entries from the same millisecond; without it they could change
    // places between pages.
    const rows = cloud.db.all<SignInRow>(
      `SELECT * ${listed} ORDER BY createdAt DESC, rowid DESC LIMIT ? OFFSET ?`,
      caller.accountId,
      ...windowOf(query),
    )
    // Only `login` counts as a success; the entries `login_failed` and `login_locked` show up with
    // `success: false`.
    const data = rows.map(row => ({
      id: row.id,
      eventType: row.eventType,
      success: row.eventType === 'login',
      createdAt: isoTime(row.createdAt),
      deviceName: row.deviceName,
      deviceHash: row.deviceHash,
      ipAddress: row.ipAddress,
      location: null,
    }))
    return { data, meta: { total: countOf(cloud, listed, caller.accountId) } }
  })

  app.get('/account/sessions', { schema: { querystring: page } }, ({ caller, query }) => {
    const listed = `FROM sessions WHERE accountId = ?`
    // `id = ?` yields 1 for the current session and 0 for the rest, which puts it on top of the
    // first page. The arguments follow the placeholders: account, session, limit, offset.
    const rows = cloud.db.all<SessionRow>(
      `SELECT * ${listed} ORDER BY id = ? DESC, createdAt DESC LIMIT ? OFFSET ?`,
      caller.accountId,
      caller.sessionId,
      ...windowOf(query),
    )
    const sessions = rows.map(({ id, deviceHash, createdAt, expiresAt }) => ({
      id,
      deviceHash,
      createdAt: isoTime(createdAt),
      expiresAt: isoTime(expiresAt),
    }))
    const meta = { total: countOf(cloud, listed, caller.accountId) }
    return { data: { sessions, currentSessionId: caller.sessionId, meta } }
  })

  app.delete('/account/sessions', ({ caller }) => {
    endOtherSessions(cloud, caller)
    return { ok: true }
  })

  app.delete(
    '/account/sessions/:session',
    { schema: { params: fields({ session: text() }) } },
    ({ caller, params }) => {
      endSession(cloud, caller.accountId, params.session)
      return { ok: true }
    },
  )

  app.post('/account/delete', { schema: { body: fields({ password }) } }, async (request, reply) => {
    const { caller, body } = request
    if (!(await isConfirmed(request, body.password))) throw new Refusal(422, 'That password is not right.')
    // Read before the deletion, since the outbox is searched for these addresses after the row is
    // gone.
    const { id, email, phone } = own(caller.accountId)
    // Numbers that sign-in codes are texted to may differ from the profile's `phone`, so they are
    // collected as well, including those not yet confirmed.
    const texts = cloud.db.all<{ secret: string }>(
      `SELECT secret FROM secondFactors WHERE accountId = ? AND method = 'sms'`,
      id,
    )
    announceEndings(cloud, id)
    // Workspaces are found through the account's memberships, so this has to come before the
    // account's row is deleted.
    for (const workspace of workspacesOf(cloud, id)) eraseWorkspace(cloud, workspace.id)
    cloud.db.run('DELETE FROM accounts WHERE id = ?', id)
    cloud.outbox.forget([email, phone, ...texts.map(({ secret }) => secret)])
    cloud.db.wipeDeleted()
    void reply.header('clear-site-data', '"cache"') // the browser's copies of pictures and footage
    return { ok: true }
  })
}

/** A picture of our own loses the changeable beginning of its address; others must be web addresses. */
function pictureAddress(cloud: Cloud, address: string | null): string | null {
  // An empty address removes the picture just as null does.
  if (!address) return null
  if (address.startsWith(`${cloud.baseUrl}/`)) return address.slice(cloud.baseUrl.length)
  if (!/^https?:\/\//i.test(address)) throw new Refusal(422, 'That is not the address of a picture.')
  return address
}

/**
 * Turns page and limit into LIMIT and OFFSET: page 3 with limit 20 gives [20, 40], nothing at all
 * gives [10, 0]. A limit of 500 is cut to 100 before the offset is worked out, and page 0 counts
 * as page 1.
 */
function windowOf(query: { page?: string | null; limit?: string | null }): [number, number] {
  const limit = Math.min(Number(query.limit ?? 10), 100)
  return [limit, limit * (Math.max(Number(query.page ?? 1), 1) - 1)]
}

/**
 * `listed` becomes part of the SQL, so it must be text from this code, never from a request, with
 * the account as its single placeholder.
 */
function countOf(cloud: Cloud, listed: string, accountId: string): number {
  return cloud.db.get<{ total: number }>(`SELECT count(*) AS total ${listed}`, accountId)?.total ?? 0
}

const isoTime = (ms: number): string => new Date(ms).toISOString()
