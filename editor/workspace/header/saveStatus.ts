/*
 * Turns the state of saving, uploads and device files into the words and choices of the header.
 * One half works on `SaveFacts` and yields the save texts; the other works on `CloudFacts`, where
 * `cloudStatusOf` picks one status and both `cloudAction` and `cloudTexts` build on it. The
 * functions hold no state, and the current time is passed in, so a caller has to supply a new
 * `now` for the age to move on.
 */
import { countText } from '../../model/countText'
import type { MediaTransfer } from '../../services/project/sessionState'
import type { CloudUploadCandidate } from '../../media-tools/cloudProject/localUploads'
import { formatCloudSize, totalBytes } from '../../media-tools/cloudProject/storageVerdict'
import type { EditorProps } from '../editorContract'

export type SaveFacts = Pick<EditorProps, 'saveState' | 'savedAt'> & {
  transfers: readonly MediaTransfer[]
  now: number
}

/**
 * Empty without a date. A `savedAt` ahead of this device's clock counts as zero elapsed time and
 * reads "just now". Minutes are rounded before they are compared with 60, so 59.6 minutes give "1h
 * ago" and never "60 min ago"; 90 minutes give "2h ago".
 */
export function saveAge(savedAt: string | null | undefined, now: number): string {
  if (!savedAt) return ''
  const elapsedMs = Math.max(0, now - Date.parse(savedAt))
  if (elapsedMs < 45_000) return 'just now'
  const minutes = Math.round(elapsedMs / 60_000)
  return minutes < 60 ? `${minutes} min ago` : `${Math.round(minutes / 60)}h ago`
}

export const withStatus = (transfers: readonly MediaTransfer[], status: MediaTransfer['status']) =>
  transfers.filter(transfer => transfer.status === status)

/** What the chip in the header says. Uploads come first, then their failures, then the saving itself. */
export function statusLine(facts: SaveFacts): string {
  const uploading = withStatus(facts.transfers, 'uploading')
  const [only] = uploading
  if (only) {
    // A plain average over the files, whatever their sizes: 30% and 61% make 46%. The division is
    // fine because `only` proves that the list isn't empty.
    const percent = Math.round(uploading.reduce((sum, { percent }) => sum + percent, 0) / uploading.length)
    const what = uploading.length === 1 ? only.name : `${uploading.length} files`
    return `Uploading ${what}… ${percent}%`
  }
  const failed = withStatus(facts.transfers, 'failed').length
  if (failed > 0) return `${countText(failed, 'file')} didn’t upload`
  return savingLine(facts)
}

function savingLine({ saveState, savedAt, now }: SaveFacts): string {
  if (saveState === 'saving') return 'Saving…'
  if (saveState === 'error') return "Couldn't save"
  // Both "idle" and an absent state end up as "Not saved yet".
  return saveState === 'saved' ? `Saved ${saveAge(savedAt, now)}` : 'Not saved yet'
}

/**
 * Unlike the chip, the menu puts a successful save first, so "Saved just now" stands even while a
 * file uploads or after one failed. In other states uploads come first, then failures, then the
 * saving line.
 */
export function menuHeadline(facts: SaveFacts): string {
  if (facts.saveState === 'saved') return savingLine(facts)
  const uploading = withStatus(facts.transfers, 'uploading').length
  if (uploading > 0) return `Uploading ${countText(uploading, 'file')}…`
  return withStatus(facts.transfers, 'failed').length > 0 ? 'Some files didn’t upload' : savingLine(facts)
}

/** A project must not point at a file that the cloud is still getting. What lies on this device may follow. */
export const isAwaited = ({ id, status }: MediaTransfer) => status === 'uploading' && !id.startsWith('local:')

/**
 * An absent `saveState` means that the host saves nothing, so there is nothing to allow. After an
 * error saving stays possible, which lets the person try again. One awaited upload is enough to
 * hold it back.
 */
export function canSave({ saveState, transfers = [] }: Readonly<EditorProps>): boolean {
  return saveState !== undefined && saveState !== 'saving' && !transfers.some(isAwaited)
}

export type EditorCloudStatus = 'plain' | 'local' | 'elsewhere' | 'syncing' | 'cloud'

export interface CloudFacts {
  /** Footage can stay on this device. */
  keepsLocalMedia: boolean
  deviceFiles: readonly Pick<CloudUploadCandidate, 'missing' | 'sizeBytes'>[]
  /**
   * Number of files on their way to the cloud.
   */
  syncing: number
  cloudSync: boolean
}

/**
 * The order decides. Uploads under way win over files that are still local, and `cloudSync`
 * matters only once no device files are left. Two device files with one syncing give "syncing"
 * where footage may stay on the device, but "elsewhere" where it may not.
 */
export function cloudStatusOf({
  keepsLocalMedia,
  deviceFiles,
  syncing,
  cloudSync,
}: CloudFacts): EditorCloudStatus {
  if (keepsLocalMedia && syncing > 0) return 'syncing'
  if (deviceFiles.length > 0) return keepsLocalMedia ? 'local' : 'elsewhere'
  return cloudSync ? 'cloud' : 'plain'
}

/** What the button below the cloud texts says, where there is something to do. */
export function cloudAction(facts: CloudFacts): string | null {
  // "syncing", "elsewhere" and "cloud" offer no button, and neither does "plain" on a host that
  // keeps no footage on the device.
  const status = cloudStatusOf(facts)
  if (status === 'local' && facts.cloudSync) return 'Sync them now'
  return status === 'local' || (status === 'plain' && facts.keepsLocalMedia)
    ? 'Make it a cloud project'
    : null
}

/** Where the project's media is, and what that means. */
export function cloudTexts(facts: CloudFacts): { icon: string; title: string; text: string } {
  const { deviceFiles, syncing, cloudSync, keepsLocalMedia } = facts
  const count = deviceFiles.length
  // Missing files are left out of the size but not out of `count`: with three files of which one
  // is missing, the title says three and gives the size of the other two.
  const bytes = totalBytes(deviceFiles.filter(({ missing }) => !missing))
  // Each status returns its own texts and there is no default, so under strict type checks a new
  // status without a case here fails to compile.
  switch (cloudStatusOf(facts)) {
    case 'cloud':
      return {
        icon: 'mdi-cloud-check-outline',
        title: 'Cloud project',
        text: 'Everything is in the cloud. Open it anywhere, share it, render it in the cloud — and whatever you add here syncs on its own.',
      }
    case 'syncing':
      return {
        icon: 'mdi-cloud-sync-outline',
        title: `Cloud project · syncing ${countText(syncing, 'file')}…`,
        text: 'Uploading from this device. Progress is on each tile and below.',
      }
    case 'local':
      return {
        icon: 'mdi-laptop',
        title: `${countText(count, 'file')} only on this device${bytes > 0 ? ` · ${formatCloudSize(bytes)}` : ''}`,
        text: cloudSync
          ? 'This is a cloud project, but these didn’t finish uploading.'
          : `${count === 1 ? 'It' : 'They'} can’t be opened on another device, shared, or rendered in the cloud.`,
      }
    case 'elsewhere':
      return {
        icon: 'mdi-laptop-off',
        title: `${countText(count, 'file')} ${count === 1 ? 'lives' : 'live'} on another device`,
        text: `${count === 1 ? 'It was' : 'They were'} added from a computer that kept the footage local. Open this project in Tovu-Mallo on that computer and choose “Make it a cloud project”.`,
      }
    case 'plain':
      return {
        icon: 'mdi-cloud-outline',
        title: 'All media is in the cloud',
        text: keepsLocalMedia
          ? 'Files you add from this device stay on it unless you make this a cloud project.'
          : 'Everything you add here is uploaded as it arrives.',
      }
  }
}
