import type { EditorSession } from '../../../services/project/useEditorSession'
import type { ExportDestinations } from '../exportDestinations'
import type { RenderedVideo } from '../renderState'

/** A finished video and where it has to go. */
export interface DeliveryOrder {
  rendered: RenderedVideo
  destinations: ExportDestinations
  /** Of files that were given no name. */
  defaultFileName: string
  orgId: string | null
  /** Knows the file that is being edited, and where new ones go by themselves. */
  session: Pick<EditorSession, 'fileTarget' | 'defaultFolderId' | 'defaultScopeType' | 'defaultScopeId'>
  /** Hears what is being done, in words for the user. */
  onStage: (text: string) => void
}

export const workspaceFileName = ({ destinations, defaultFileName }: DeliveryOrder) =>
  destinations.file.fileName.trim() || defaultFileName
