/*
 * Types the contract between the library panel and the editor around it. Events name a payload
 * tuple each, while the tools are optional callbacks.
 */
import type { PickedFile } from '../../services/pickedFile'
import type { ShelfItem } from '../../model/types'
import type { MusicTrack } from '../../services/contentApi'
import type { FxApplyRequest } from './effects/fxCards'
import type { LibraryItem } from './libraryItems'

/**
 * Passed on so that users of the events can import the payload type from here.
 */
export type { PickedFile }

export interface LibraryEvents {
  'add-media': [item: LibraryItem]
  'add-music': [track: MusicTrack]
  'preview-track': [track: MusicTrack]
  'add-text': [preset: string]
  'add-shape': [preset: string]
  'apply-fx': [request: FxApplyRequest]
  'picked-files': [files: PickedFile[]]
  'os-files': [files: File[]]
  'remove-media': [item: LibraryItem]
  'delete-media': [item: LibraryItem]
  'download-media': [item: LibraryItem]
  'reveal-media': [item: LibraryItem]
}

/** Tools that show only where the editor listens to them. */
export interface LibraryTools {
  onUploadMedia?: (item: ShelfItem) => void
  onOpenRecorder?: () => void
  /**
   * Voice has a callback of its own, though a dragged AI entry may be of that kind too.
   */
  onAddAi?: (kind: 'video' | 'image') => void
  onAddVoiceover?: () => void
  onAddAnimate?: () => void
}
