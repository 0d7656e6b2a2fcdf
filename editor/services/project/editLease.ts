import { getClientId } from '../clientId'
import { currentEditorShell } from '../editorShell'
import { inTime } from '../inTime'
import { VideoEditorApi } from '../videoEditorApi'
import type { LeaseGrant, LeaseHolder } from '../videoEditorRecords'
import { conflictIn, holderIn, type SaveConflict } from './conflicts'

const claimLimitMs = 4000
const shortestBeatMs = 5000

/** The right to edit one project, kept alive until it is released or lost. */
export class EditLease {
  private readonly timer: ReturnType<typeof setInterval>

  constructor(
    readonly orgId: string,
    readonly fileId: string,
    private readonly grant: LeaseGrant['grant'],
    private readonly onLost: (conflict: SaveConflict, lease: EditLease) => void,
  ) {
    this.timer = setInterval(() => void this.beat(), Math.max(shortestBeatMs, grant.heartbeatMs || 0))
  }

  /** Without a release the cloud holds the lease until it lapses. */
  stop(): void {
    clearInterval(this.timer)
  }

  async release(): Promise<void> {
    this.stop()
    await releaseLease(this.orgId, this.fileId)
  }

  /** Asks whether the lease is still this device's. */
  async beat(): Promise<void> {
    const { generation } = this.grant
    const beat = { clientId: getClientId(), generation }
    const answer = await VideoEditorApi.heartbeatProjectLease(this.orgId, this.fileId, beat).catch(() => null)
    const conflict = answer && conflictIn(answer)
    if (conflict?.code !== 'lease_lost') return
    this.stop()
    this.onLost(conflict, this)
  }
}

export type LeaseClaim = { lease: EditLease } | { held: LeaseHolder } | null

/** Null when the cloud gave no clear answer in time: editing goes on without a lease. */
export async function claimLease(
  orgId: string,
  fileId: string,
  takeover: boolean,
  onLost: (conflict: SaveConflict, lease: EditLease) => void,
): Promise<LeaseClaim> {
  const claim = { clientId: getClientId(), deviceLabel: describeThisDevice(), takeover }
  try {
    const answer = await inTime(VideoEditorApi.claimProjectLease(orgId, fileId, claim), claimLimitMs)
    if (answer?.data?.grant) return { lease: new EditLease(orgId, fileId, answer.data.grant, onLost) }
    const held = answer && holderIn(answer)
    return held ? { held } : null
  } catch {
    return null
  }
}

export async function releaseLease(orgId: string, fileId: string): Promise<void> {
  await VideoEditorApi.releaseProjectLease(orgId, fileId, getClientId()).catch(() => undefined)
}

export async function leaseHolder(orgId: string, fileId: string): Promise<LeaseHolder | null> {
  const answer = await VideoEditorApi.projectLeaseStatus(orgId, fileId).catch(() => null)
  return answer?.data?.holder ?? null
}

/** Phones first: their browsers also claim to be a Mac or Linux. */
const devices: [RegExp, string][] = [
  [/iPhone|iPad/, 'iPhone or iPad'],
  [/Android/, 'Android device'],
  [/Macintosh|Mac OS/, 'Mac'],
  [/Windows/, 'Windows PC'],
  [/Linux/, 'Linux PC'],
]

/** How other people read who holds a project. */
export function describeThisDevice(): string {
  const agent = globalThis.navigator?.userAgent ?? ''
  const device = devices.find(([pattern]) => pattern.test(agent))?.[1] ?? 'another device'
  const program = currentEditorShell()?.platform === 'desktop' ? 'the app' : 'a browser'
  return `${program} on this ${device}`
}
