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
  /** Answers whether the project that is open now is still the one, for work that takes a while. */
  projectMark(): () => boolean
  showToast: EditorToast['showEditorToast']
  /** The host's inputs as they are now. */
  props: Readonly<EditorProps>
  emit: EditorEmit
}
