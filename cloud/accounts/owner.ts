import { userInfo } from 'node:os'
import type { Cloud } from '../cloud'
import { digestOf } from '../secrets'
import { type AccountRow, accountById, addAccount, addWorkspace, noPassword } from './records'
import { signedIn } from './sessions'

/** The person whose machine this is, as the launcher may tell the sign-in screens; nameless once they are gone. */
export interface MachineOwner {
  name: string
  email: string
  hasPassword: boolean
  /** Where codes lie that other clouds would mail. */
  outbox: string
}

const ownerRow = 'machineOwner'

export function machineOwner(cloud: Cloud): MachineOwner {
  const outbox = cloud.outbox.folder
  const account = ownerAccount(cloud)
  if (!account && hasAccounts(cloud)) return { name: '', email: '', hasPassword: true, outbox }
  const name = account?.firstName ?? systemName()
  return {
    name,
    email: account?.email ?? addressOf(name),
    hasPassword: account !== null && account.passwordHash !== noPassword,
    outbox,
  }
}

/**
 * Signs in the owner of this machine without asking, for as long as no password is set: who can start the
 * application can read its folder anyway. The first call makes the account and its workspace.
 */
export function signInOwner(cloud: Cloud): ReturnType<typeof signedIn> | null {
  return cloud.db.atOnce(() => {
    const account = ownerAccount(cloud) ?? (hasAccounts(cloud) ? null : addOwner(cloud))
    if (account?.passwordHash !== noPassword) return null
    const device = {
      deviceName: 'This computer',
      deviceHash: digestOf(account.id).slice(0, 16),
      ipAddress: null,
    }
    return signedIn(cloud, account, device)
  })
}

const hasAccounts = (cloud: Cloud) => cloud.db.get('SELECT 1 FROM accounts') !== undefined

function ownerAccount(cloud: Cloud): AccountRow | null {
  const row = cloud.db.get<{ value: string }>('SELECT value FROM settings WHERE name = ?', ownerRow)
  return (row && accountById(cloud, row.value)) ?? null
}

function addOwner(cloud: Cloud): AccountRow | null {
  const name = systemName()
  const email = addressOf(name)
  const id = addAccount(cloud, {
    email,
    firstName: name,
    lastName: null,
    passwordHash: noPassword,
    emailConfirmed: true,
  })
  addWorkspace(cloud, id, `${name}’s workspace`)
  cloud.db.run('INSERT OR REPLACE INTO settings VALUES (?, ?)', ownerRow, id)
  cloud.print(`Created the account ${email} on this computer. It has no password until you set one.`)
  return accountById(cloud, id) ?? null
}

function systemName(): string {
  try {
    return userInfo().username.slice(0, 60) || 'Owner'
  } catch {
    return 'Owner' // some containers run without a user entry
  }
}

function addressOf(name: string): string {
  const local = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '.')
    .replace(/^\.|\.$/g, '')
  return `${local || 'owner'}@tovu-mallo.local`
}
