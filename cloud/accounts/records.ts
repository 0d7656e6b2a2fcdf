/*
 * Reads and writes the rows of accounts, workspaces and memberships for the rest of the account
 * code. Rows keep their database form, and `profileOf` turns an account into what clients may see.
 */
import type { Cloud } from '../cloud'

/** In place of a password's hash; no password matches it. */
export const noPassword = ''

export interface AccountRow {
  id: string
  email: string
  firstName: string | null
  lastName: string | null
  phone: string | null
  avatar: string | null
  passwordHash: string
  /**
   * 0 or 1, as SQLite has no booleans; `addAccount` converts on the way in.
   */
  emailConfirmed: number
  defaultMethod: string | null
}

interface WorkspaceRecord {
  id: string
  name: string
  role: string
}

export function accountById(cloud: Cloud, id: string): AccountRow | undefined {
  return cloud.db.get('SELECT * FROM accounts WHERE id = ?', id)
}

export function accountByEmail(cloud: Cloud, email: string): AccountRow | undefined {
  return cloud.db.get('SELECT * FROM accounts WHERE email = ?', email.trim())
}

interface NewAccount {
  email: string
  firstName: string | null
  lastName: string | null
  passwordHash: string
  emailConfirmed: boolean
}

export function addAccount(cloud: Cloud, account: NewAccount): string {
  const id = crypto.randomUUID()
  // The spread comes first so that the number replaces the boolean of the same name.
  cloud.db.insert('accounts', {
    ...account,
    id,
    emailConfirmed: Number(account.emailConfirmed),
    createdAt: cloud.now(),
  })
  return id
}

/** The person as the client knows them. */
export function profileOf(cloud: Cloud, account: AccountRow) {
  // Fields are picked one by one, so the password's hash stays behind and only whether there is
  // one goes out.
  const { id, email, firstName, lastName, phone, avatar } = account
  return {
    id,
    email,
    firstName,
    lastName,
    fullName: [firstName, lastName].filter(Boolean).join(' ') || null,
    phone,
    // Pictures of our own are kept without the port, which can be another one after a restart.
    avatarUrl: avatar?.startsWith('/') ? cloud.baseUrl + avatar : avatar,
    hasPassword: account.passwordHash !== noPassword,
  }
}

export function workspacesOf(cloud: Cloud, accountId: string): WorkspaceRecord[] {
  // Oldest first; the name settles ties.
  return cloud.db.all(
    `SELECT id, name, role FROM workspaces JOIN members ON workspaceId = id
     WHERE accountId = ? ORDER BY createdAt, name`,
    accountId,
  )
}

export function addWorkspace(cloud: Cloud, accountId: string, name: string): WorkspaceRecord {
  const id = crypto.randomUUID()
  // Both rows or neither: access goes by membership, so a workspace without its first member would
  // be open to nobody. The quota is copied into the row at this moment.
  cloud.db.atOnce(() => {
    cloud.db.insert('workspaces', { id, name, quotaBytes: cloud.quotaBytes, createdAt: cloud.now() })
    cloud.db.insert('members', { workspaceId: id, accountId, role: 'owner' })
  })
  return { id, name, role: 'owner' }
}
