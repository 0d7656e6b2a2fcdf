import type { Database } from './database'
import type { Blobs } from './files/blobs'
import type { Ffmpeg } from './media/ffmpeg'
import type { Outbox } from './outbox'
import type { Channels } from './realtime'
import type { Signer } from './secrets'

/** What every family of endpoints works with. */
export interface Cloud {
  readonly db: Database
  readonly blobs: Blobs
  readonly outbox: Outbox
  readonly channels: Channels
  readonly ffmpeg: Ffmpeg
  readonly signer: Signer
  /** Allowance of a new workspace. */
  readonly quotaBytes: number
  /** Where this cloud is reached, such as `http://localhost:3333/api/v1`; known once it listens. */
  baseUrl: string
  isClosing: boolean
  print(line: string): void
  /** Milliseconds since the epoch; tests let time pass with it. */
  now(): number
}
