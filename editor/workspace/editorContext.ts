import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import type { EditorEmit, EditorProps } from './editorContract'
import type { EditorToast } from './editorToast'
import type { MediaShelf } from './mediaShelf'

/** What the parts of one editor share. */
export interface EditorContext {
  comp: CompositionStore
  playback: PlaybackClock
  shelf: MediaShelf
  showToast: EditorToast['showEditorToast']
  /** The host's inputs as they are now. */
  props: Readonly<EditorProps>
  emit: EditorEmit
}
