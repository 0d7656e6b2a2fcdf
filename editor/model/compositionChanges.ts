import { toRaw } from 'vue'
import { savedClip, savedFrame } from './store/savedForm'
import type { EditorClip, EditorComposition } from './types'
import { watchComposition } from './watchComposition'

/** What a moment of editing changed of a project, in the form in which it is saved. */
export interface CompositionChange {
  clips: EditorClip[]
  /** The ids of all clips, when some came, went or changed places. */
  order?: string[]
  /** Everything but the clips, when any of that changed. */
  frame?: Omit<EditorComposition, 'clips'>
}

/** Collects what changes, so that a moment of editing costs as much as it touched and not as the whole project. */
export class CompositionChanges {
  private readonly touched = new Set<EditorClip>()
  private readonly known: WeakSet<EditorClip>
  private isListTouched = false
  private isFrameTouched = false
  readonly stop: () => void

  constructor(
    private readonly composition: EditorComposition,
    onChange: () => void,
  ) {
    this.known = new WeakSet(this.clips())
    this.stop = watchComposition(composition, part => {
      if (part === 'clips') this.isListTouched = true
      else if (part === 'frame') this.isFrameTouched = true
      else this.touched.add(toRaw(part))
      onChange()
    })
  }

  /** What changed since this was last asked. */
  take(): CompositionChange {
    const { composition, touched, known } = this
    const all = this.isListTouched ? this.clips() : []
    for (const clip of all) {
      if (!known.has(clip)) touched.add(clip)
      known.add(clip)
    }
    const change: CompositionChange = { clips: Array.from(touched, savedClip) }
    if (this.isListTouched) change.order = all.map(({ id }) => id)
    if (this.isFrameTouched) change.frame = savedFrame(composition)
    touched.clear()
    this.isListTouched = this.isFrameTouched = false
    return change
  }

  private clips(): EditorClip[] {
    return toRaw(this.composition.clips).map(clip => toRaw(clip))
  }
}

/** Two changes as one; of what both touched, the later holds. */
export function joined(earlier: CompositionChange | undefined, later: CompositionChange): CompositionChange {
  const clips = [...(earlier?.clips ?? []), ...later.clips]
  return { ...earlier, ...later, clips: [...new Map(clips.map(clip => [clip.id, clip])).values()] }
}

/** The saved project as it is after the changes. */
export function withChanges(
  composition: EditorComposition,
  changes: readonly CompositionChange[],
): EditorComposition {
  const clips = new Map(composition.clips.map(clip => [clip.id, clip]))
  let order = [...clips.keys()]
  let frame: Omit<EditorComposition, 'clips'> = composition
  for (const change of changes) {
    for (const clip of change.clips) clips.set(clip.id, clip)
    order = change.order ?? order
    frame = change.frame ?? frame
  }
  return { ...frame, clips: order.flatMap(id => clips.get(id) ?? []) }
}
