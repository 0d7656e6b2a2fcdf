import { countText } from '../../model/countText'
import type { FileTarget } from '../../services/project/openProject'
import type { RenderTarget } from './renderTarget'

/** Where a finished video goes. */
export interface ExportDestinations {
  device: { enabled: boolean }
  /** A file of the workspace. */
  file: FileDestination
  /** Every account that was ever ticked, so that ticking it again brings its texts back. */
  socials: readonly SocialChoice[]
  cover: PostCover
}

export interface FileDestination {
  enabled: boolean
  mode: 'replace' | 'new'
  /** Without extension. */
  fileName: string
  folderId: string | null
  scopeType: string | null
  scopeId: string | null
  /** The chosen folder as the user sees it. */
  locationLabel: string
}

export interface SocialChoice {
  accountId: string
  selected: boolean
  title: string
  description: string
  /** Absent until the user picks one. */
  privacy?: string
  /** As typed, separated by commas. */
  tags?: string
}

export interface PostCover {
  mode: 'auto' | 'frame' | 'custom'
  timestampMs?: number
  dataBase64?: string
  mimeType?: string
}

type SourceFile = Pick<FileTarget, 'fileName' | 'readonly' | 'linkedRecordLabel'>

/** Only the cloud can put a video in the place of another. */
export function canReplace(source: SourceFile | null | undefined, target: RenderTarget): boolean {
  return !!source && !source.readonly && !source.linkedRecordLabel && target !== 'local'
}

interface Start {
  target: RenderTarget
  sourceFile?: SourceFile | null
  defaultFileName?: string
}

/** What a render makes here is saved here, and what the cloud makes stays there. */
export const initialDestinations = ({ target, sourceFile, defaultFileName }: Start): ExportDestinations => ({
  device: { enabled: target === 'local' },
  file: {
    enabled: target !== 'local',
    mode: sourceFile ? 'replace' : 'new',
    fileName: defaultFileName ? `${defaultFileName} - copy` : '',
    folderId: null,
    scopeType: null,
    scopeId: null,
    locationLabel: '',
  },
  socials: [],
  cover: { mode: 'auto' },
})

/** The same choices for a video that is made elsewhere. */
export const destinationsFor = (
  target: RenderTarget,
  destinations: ExportDestinations,
): ExportDestinations => ({
  ...destinations,
  device: { enabled: target === 'local' },
  file: { ...destinations.file, enabled: target !== 'local' },
})

export const selectedSocials = ({ socials }: ExportDestinations) => socials.filter(({ selected }) => selected)

/** Ticks an account, or unticks it. */
export function toggleSocial(
  socials: readonly SocialChoice[],
  accountId: string,
  title: string,
): SocialChoice[] {
  const isKnown = socials.some(choice => choice.accountId === accountId)
  if (!isKnown) return [...socials, { accountId, selected: true, title, description: '' }]
  return socials.map(choice =>
    choice.accountId === accountId ? { ...choice, selected: !choice.selected } : choice,
  )
}

export const isAnythingChosen = (destinations: ExportDestinations) =>
  destinations.device.enabled || destinations.file.enabled || selectedSocials(destinations).length > 0

/** One sentence of what the Export button will do. */
export function sendSummary(
  destinations: ExportDestinations,
  target: RenderTarget,
  sourceFile?: SourceFile | null,
): string {
  const { device, file } = destinations
  const posts = selectedSocials(destinations).length
  const parts = [
    device.enabled && 'save it to this computer',
    file.enabled && fileSummary(file, target, sourceFile),
    posts > 0 && `post to ${countText(posts, 'destination')}`,
  ].filter(Boolean)
  return parts.length > 0 ? `Export will ${parts.join(' and ')}.` : 'Nothing selected to export to.'
}

function fileSummary({ mode }: FileDestination, target: RenderTarget, sourceFile?: SourceFile | null) {
  if (target === 'local') return 'upload it to Tovu Files'
  return mode === 'replace' && sourceFile && canReplace(sourceFile, target)
    ? `replace “${sourceFile.fileName}”`
    : 'save a new file'
}
