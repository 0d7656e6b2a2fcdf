import type { Channels } from './channels'
import type { Database } from './database'
import type { Blobs } from './files/blobs'
import type { FinishedWork } from './finishedWork'
import type { Ffmpeg } from './media/ffmpeg'
import type { Notice } from './notice'
import type { Outbox } from './outbox'
import type { Signer } from './secrets'

/** What every family of endpoints works with. */
export interface Cloud {
  readonly db: Database
  readonly blobs: Blobs
  readonly outbox: Outbox
  readonly channels: Channels
  readonly ffmpeg: Ffmpeg
  readonly finishedWork: FinishedWork
  readonly signer: Signer
  /** What everybody should read above their work; null for nothing. */
  readonly notice: Notice | null
  /** Allowance of a new workspace. */
  readonly quotaBytes: number
  /** Where this cloud is reached, such as `http://localhost:3333/api/v1`; known once it listens. */
  baseUrl: string
  /** The program of the threads that listen for voices; without it this process does. */
  readonly listeningThread?: string
  /** The program of the threads that speak and clean voices; without it this process does. */
  readonly voiceThread?: string
  /** The program of the threads that read documents for their preview; without it this process does. */
  readonly previewThread?: string
  /** Where footage lies that is only on this device; null when its grant is unknown. */
  localFile(grantId: string): Promise<string | null>
  isClosing: boolean
  print(line: string): void
  /** Milliseconds since the epoch; tests let time pass with it. */
  now(): number
}
