/*
 * Lets one client at a time write to a project, by means of a row in leases that runs out unless
 * it is renewed. A client claims the lease, renews it with heartbeats and releases it, while
 * checkWriter guards saves. The generation grows when the lease changes hands, which tells an
 * outdated grant from the current one.
 */
import { accountById } from '../accounts/records'
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'

/** A client that falls silent for this long has lost the project to whoever asks next. */
const leaseMs = 90_000
/**
 * A third of leaseMs: after a beat at 0 s, those at 30 s and 60 s may fail and the lease still
 * holds until 90 s.
 */
export const heartbeatMs = 30_000

interface LeaseRow {
  projectId: string
  generation: number
  clientId: string | null
  accountId: string | null
  deviceLabel: string
  since: number
  expiresAt: number
}

interface Claim {
  clientId: string
  accountId: string
  deviceLabel: string
  takeover: boolean
}

/** Makes a client the project's one writer. Answers the client that lost it, if any. */
export function claimLease(cloud: Cloud, projectId: string, claim: Claim) {
  // Reading the lease and replacing it belong together, or two clients could both find it free.
  return cloud.db.atOnce(() => {
    const current = leaseOf(cloud, projectId)
    const holder = current && isHeld(cloud, current) ? current : null
    const isOurs = holder?.clientId === claim.clientId
    if (holder && !isOurs && !claim.takeover) {
      throw new Refusal(409, `${holder.deviceLabel} is editing this project.`, {
        code: 'project_held',
        holder: holderRecord(cloud, holder),
      })
    }
    // A holder that claims again keeps its generation and start time. Otherwise the number goes
    // up, even for the same client after its lease ran out: 4 becomes 5, and a first lease gets 1.
    const generation = isOurs ? holder.generation : (current?.generation ?? 0) + 1
    const since = isOurs ? holder.since : cloud.now()
    const { clientId, accountId, deviceLabel } = claim
    cloud.db.run('DELETE FROM leases WHERE projectId = ?', projectId)
    const expiresAt = cloud.now() + leaseMs
    cloud.db.insert('leases', { projectId, generation, clientId, accountId, deviceLabel, since, expiresAt })
    return { generation, takenFrom: holder && !isOurs ? holder.clientId : null }
  })
}

/** Keeps the lease alive, also after a pause too long, as long as nobody else had it in between. */
export function renewLease(
  cloud: Cloud,
  projectId: string,
  clientId: string,
  generation: number | null,
): void {
  const lease = leaseOf(cloud, projectId)
  // Expiry is not checked here, so a late heartbeat revives the lease if the row still names this
  // client. Without a generation, the client id alone decides.
  if (!lease || lease.clientId !== clientId || (generation !== null && lease.generation !== generation))
    throw leaseLost(cloud, lease)
  cloud.db.run('UPDATE leases SET expiresAt = ? WHERE projectId = ?', cloud.now() + leaseMs, projectId)
}

/** The row stays, so that the next holder's generation is a new one. */
export function releaseLease(cloud: Cloud, projectId: string, clientId: string): void {
  // Matching the client too keeps a late release by a former holder from ending the lease of the
  // next one.
  cloud.db.run('UPDATE leases SET clientId = NULL WHERE projectId = ? AND clientId = ?', projectId, clientId)
}

/**
 * Refuses only while another client holds the lease. With no lease, or one released or run out,
 * the write may go ahead.
 */
export function checkWriter(cloud: Cloud, projectId: string, clientId: string): void {
  const lease = leaseOf(cloud, projectId)
  if (lease && isHeld(cloud, lease) && lease.clientId !== clientId) throw leaseLost(cloud, lease)
}

export function holderOf(cloud: Cloud, projectId: string) {
  const lease = leaseOf(cloud, projectId)
  return lease && isHeld(cloud, lease) ? holderRecord(cloud, lease) : null
}

function leaseOf(cloud: Cloud, projectId: string): LeaseRow | undefined {
  return cloud.db.get('SELECT * FROM leases WHERE projectId = ?', projectId)
}

const isHeld = (cloud: Cloud, lease: LeaseRow): boolean =>
  lease.clientId !== null && lease.expiresAt > cloud.now()

function holderRecord(cloud: Cloud, lease: LeaseRow) {
  const account = lease.accountId === null ? undefined : accountById(cloud, lease.accountId)
  // Falls back from the full name to the email, then to null.
  const userName = [account?.firstName, account?.lastName].filter(Boolean).join(' ') || account?.email || null
  return { deviceLabel: lease.deviceLabel, userName, since: new Date(lease.since).toISOString() }
}

function leaseLost(cloud: Cloud, lease: LeaseRow | undefined): Refusal {
  const holder = lease && isHeld(cloud, lease) ? holderRecord(cloud, lease) : null
  return new Refusal(409, `${holder?.deviceLabel ?? 'Another device'} took over this project.`, {
    code: 'lease_lost',
    holder,
  })
}
