import { computed, ref, shallowRef } from 'vue'
import { clipEndMs } from '../media'
import { keyframeNear } from '../motion/keyframes'
import type { EditorClip, FxSpan } from '../types'

/** The keyframe that edits of its clip go into. */
export interface KeyframeEdit {
  clipId: string
  atMs: number
  /** Set while the timeline shows that what is changed elsewhere lands here. */
  recording?: true
}

interface SelectionSubject {
  clip(id: string | null | undefined): EditorClip | undefined
  clips(): EditorClip[]
  combinedWith(clip: EditorClip): EditorClip[]
}

/** What is selected, and which keyframe is being edited. */
export function createSelection({ clip, clips, combinedWith }: SelectionSubject) {
  const primary = ref<string | null>(null)
  const ids = ref<string[]>([])
  const fxId = ref<string | null>(null)
  const chosenEdit = shallowRef<KeyframeEdit | null>(null)
  /** It ends with its keyframe, in whichever way that goes. */
  const kfEdit = computed({
    get() {
      const edit = chosenEdit.value
      const owner = edit && clip(edit.clipId)
      return owner && keyframeNear(owner, edit.atMs) ? edit : null
    },
    set: edit => (chosenEdit.value = edit),
  })

  const primaryId = computed({
    get: () => primary.value,
    set(id) {
      primary.value = id
      if (id === null) ids.value = []
      else if (!ids.value.includes(id)) ids.value = [id]
    },
  })
  const selectedClip = computed(() => clip(primary.value) ?? null)
  const selectedFx = computed(() => {
    if (!fxId.value) return null
    // Copies made by earlier versions share the ids of their effects, so the selected clip comes first.
    for (const owner of selectedClip.value ? [selectedClip.value, ...clips()] : clips()) {
      const span = owner.fx?.find(({ id }) => id === fxId.value)
      if (span) return { clip: owner, span } satisfies { clip: EditorClip; span: FxSpan }
    }
    return null
  })

  function set(clipIds: string[]): void {
    ids.value = [...new Set(clipIds)]
    primary.value = ids.value.at(-1) ?? null
  }

  function clear(): void {
    kfEdit.value = null
    fxId.value = null
    set([])
  }

  function select(clipId: string | null, toggle = false): void {
    if (kfEdit.value && kfEdit.value.clipId !== clipId) kfEdit.value = null
    if (clipId !== primary.value) fxId.value = null
    if (clipId === null) return clear()

    const chosen = clip(clipId)
    const group = chosen ? combinedWith(chosen).map(({ id }) => id) : [clipId]
    if (toggle && group.every(id => ids.value.includes(id))) {
      return set(ids.value.filter(id => !group.includes(id)))
    }
    ids.value = toggle ? [...new Set([...ids.value, ...group])] : group
    primary.value = clipId
  }

  /** A recording goes on at another keyframe of its clip. */
  function aimAt(clipId: string, atMs: number): void {
    const isRecording = kfEdit.value?.recording && kfEdit.value.clipId === clipId
    kfEdit.value = { clipId, atMs, ...(isRecording && { recording: true }) }
  }

  return {
    primaryId,
    ids,
    fxId,
    kfEdit,
    selectedClip,
    selectedFx,
    set,
    clear,
    select,

    /** What an edit of "the selection" works on. */
    actedOn(): string[] {
      if (ids.value.length > 0) return [...ids.value]
      return primary.value ? [primary.value] : []
    },

    /** The selected clips that exist, in the composition's order. */
    clips(): EditorClip[] {
      return clips().filter(({ id }) => ids.value.includes(id))
    },

    range() {
      const chosen = clips().filter(({ id, isCaption }) => ids.value.includes(id) && !isCaption)
      if (chosen.length === 0) return null
      return {
        startMs: Math.min(...chosen.map(({ startMs }) => startMs)),
        endMs: Math.max(...chosen.map(clipEndMs)),
        clips: chosen,
      }
    },

    selectFx(clipId: string | null, spanId: string | null): void {
      if (clipId && spanId && primary.value !== clipId) select(clipId)
      fxId.value = clipId && spanId ? spanId : null
    },

    enterKeyframeEdit(clipId: string, atMs: number): void {
      if (primary.value !== clipId) select(clipId)
      aimAt(clipId, Math.round(atMs))
    },
    aimAt,
    recordKeyframe(clipId: string, atMs: number): void {
      if (primary.value !== clipId) select(clipId)
      kfEdit.value = { clipId, atMs: Math.round(atMs), recording: true }
    },

    /** Forgets what is no longer there, so that it is not selected when undo brings it back. */
    dropLost(): void {
      if (primary.value && !clip(primary.value)) primaryId.value = null
      if (!ids.value.every(clip)) ids.value = ids.value.filter(clip)
      if (!selectedFx.value) fxId.value = null
    },

    remember(): () => void {
      const [id, list, span, edit] = [primary.value, [...ids.value], fxId.value, kfEdit.value]
      return () => {
        primary.value = id
        ids.value = list
        fxId.value = span
        kfEdit.value = edit
      }
    },
  }
}

export type Selection = ReturnType<typeof createSelection>
