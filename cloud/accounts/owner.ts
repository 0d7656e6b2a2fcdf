import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { userInfo } from 'node:os'
import type { Cloud } from '../cloud'
import { digestOf, hashPassword, randomToken } from '../secrets'
import { accountById, addAccount, addWorkspace, profileOf } from './records'
import { openSession } from './sessions'

/**
 * On the very first start, gives the owner of this machine an account, a workspace and a session, written
 * as the application keeps one. Nobody knows the password; a reset code from the outbox sets a new one.
 */
export async function welcomeOwner(cloud: Cloud, sessionFile: string): Promise<void> {
  if (cloud.db.get('SELECT 1 FROM accounts')) return
  const name = ownerName()
  const email = `${
    name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '.')
      .replace(/^\.|\.$/g, '') || 'owner'
  }@tovu-mallo.local`
  const passwordHash = await hashPassword(randomToken())
  const partFile = `${sessionFile}.part`
  rmSync(partFile, { force: true }) // an old file would keep its old rights
  cloud.db.atOnce(() => {
    const id = addAccount(cloud, {
      email,
      firstName: name,
      lastName: null,
      passwordHash,
      emailConfirmed: true,
    })
    const workspace = addWorkspace(cloud, id, `${name}’s workspace`)
    const device = { deviceName: 'This computer', deviceHash: digestOf(id).slice(0, 16), ipAddress: null }
    const { refreshToken } = openSession(cloud, id, device)
    const account = accountById(cloud, id)
    const session = { refreshToken, orgId: workspace.id, user: account && profileOf(cloud, account) }
    writeFileSync(partFile, JSON.stringify(session), { mode: 0o600, flag: 'wx', flush: true })
    renameSync(partFile, sessionFile)
  })
  cloud.print(`Created the account ${email} on this computer. “Forgot password?” sets a password for it.`)
}

function ownerName(): string {
  try {
    return userInfo().username.slice(0, 60) || 'Owner'
  } catch {
    return 'Owner' // some containers run without a user entry
  }
}
