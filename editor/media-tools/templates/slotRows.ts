/*
 * Turns timeline clips into rows that a person can tick and name, then turns the ticked rows into
 * the slots of a save request. Rows may be changed in between: the second step reads enabled and
 * label as they stand at that moment.
 */
import { mediaIcon } from '../../model/media'
import { lengthLabel } from '../../model/time'
import type { EditorClip } from '../../model/types'
import type { SaveTemplateRequest } from '../../services/videoEditorRecords'

/** A clip that can become a place to fill. */
export interface SlotRow {
  clipId: string
  kind: 'media' | 'text'
  icon: string
  description: string
  label: string
  enabled: boolean
}

/**
 * Counts UTF-16 units, not words: 32 stay whole, 33 become the first 32 and an ellipsis.
 */
const WORDS_SHOWN = 32

export function slotRowsOf(clips: readonly EditorClip[]): SlotRow[] {
  let media = 0
  return clips.flatMap((clip): SlotRow[] => {
    const { id: clipId, sourceType, orgFileId, label, durationMs, mimeType, text } = clip
    if (sourceType === 'text') {
      return [
        {
          clipId,
          kind: 'text',
          icon: 'mdi-format-text',
          description: quoted(text?.content ?? ''),
          label: 'Text',
          enabled: false,
        },
      ]
    }
    // Clips skipped here use up no number: a file, music and another file give Clip 1 and Clip 2.
    if (sourceType !== 'file' || !orgFileId || orgFileId.startsWith('music:')) return []
    return [
      {
        clipId,
        kind: 'media',
        icon: mediaIcon(mimeType),
        description: `${label || 'Clip'} · ${lengthLabel(durationMs)}`,
        label: `Clip ${++media}`,
        enabled: true,
      },
    ]
  })
}

const quoted = (text: string) =>
  text.length > WORDS_SHOWN ? `“${text.slice(0, WORDS_SHOWN)}…”` : `“${text}”`

export function wantedSlots(rows: readonly SlotRow[]): SaveTemplateRequest['slots'] {
  // A label of nothing but spaces falls back to the description, so a saved slot is not left with
  // a blank name.
  return rows
    .filter(({ enabled }) => enabled)
    .map(({ clipId, kind, label, description }) => ({ clipId, kind, label: label.trim() || description }))
}
