import type { ExportDestinations } from '../exportDestinations'
import type { FilmHome, RenderedVideo } from '../renderState'

/** A finished video and where it has to go. */
export interface DeliveryOrder {
  rendered: RenderedVideo
  destinations: ExportDestinations
  /** Of files that were given no name. */
  defaultFileName: string
  orgId: string | null
  /** The file that is being edited, and where new ones go by themselves. */
  home: Pick<FilmHome, 'fileTarget' | 'defaultFolderId' | 'defaultScopeType' | 'defaultScopeId'>
  /** Hears what is being done, in words for the user. */
  onStage: (text: string) => void
}

export const workspaceFileName = ({ destinations, defaultFileName }: DeliveryOrder) =>
  destinations.file.fileName.trim() || defaultFileName
