import { shallowReactive } from 'vue'
import type { EditorClip } from '../types'
import { copyOf, sameContent } from './copies'
import { sameState, type Snapshot } from './snapshots'

const MAX_UNDO_STEPS = 100
/** More steps than this in one gesture mean that whoever read the depth has forgotten to fold them. */
const MAX_HELD_STEPS = 5000
const COALESCE_MS = 500

interface HistorySubject {
  take(): Snapshot
  apply(snapshot: Snapshot): void
  /** Puts in order what a gesture left for its end. */
  settle(): void
  /** Remembers what snapshots leave out; the answer puts it back. */
  rememberRest(): () => void
}

interface OpenGesture {
  before: Snapshot
  putRestBack: () => void
}

/**
 * Undo and redo. A step is the state before a change. Three ways lead to one:
 * an edit records the state and then changes it; a gesture keeps the state before it and records that at its
 * end, if anything changed; a slider's live writes keep the state before the first of them until they are
 * committed.
 */
export function createHistory(subject: HistorySubject) {
  let undoSteps: Snapshot[] = []
  let redoSteps: Snapshot[] = []
  /** The innermost gesture last. */
  let gestures: OpenGesture[] = []
  let beforeLiveEdit: Snapshot | null = null
  let lastEdit = { key: '', atMs: 0 }
  /** The lowest depth that somebody has read in order to fold back to it. */
  let heldDepth: number | null = null
  const counts = shallowReactive({ undo: 0, redo: 0 })

  function settled(): void {
    // While a depth is held, dropping old steps would shift the place to fold back to.
    if (heldDepth !== null && undoSteps.length - heldDepth > MAX_HELD_STEPS) heldDepth = null
    if (heldDepth === null && undoSteps.length > MAX_UNDO_STEPS) undoSteps = undoSteps.slice(-MAX_UNDO_STEPS)
    counts.undo = undoSteps.length
    counts.redo = redoSteps.length
  }

  function forgetLastEdit(): void {
    lastEdit = { key: '', atMs: 0 }
  }

  function push(snapshot: Snapshot): void {
    forgetLastEdit()
    undoSteps.push(snapshot)
    redoSteps = []
    settled()
  }

  /** Whether nothing has changed since. Fields that a control left behind at their usual values are taken away. */
  function isBackAt(before: Snapshot): boolean {
    const now = subject.take()
    if (!sameState(before, now)) return false
    if (!sameContent(before, now)) subject.apply(before)
    return true
  }

  /** Answers whether anything had changed. */
  function pushIfChanged(before: Snapshot): boolean {
    if (isBackAt(before)) return false
    const last = undoSteps.at(-1)
    if (last && sameState(last, before)) undoSteps.pop() // the caller has recorded it already
    push(before)
    return true
  }

  /** Makes a step of live writes that nobody has committed yet. */
  function commitLiveEdit(): void {
    const before = beforeLiveEdit
    beforeLiveEdit = null
    if (before) pushIfChanged(before)
  }

  function record(): void {
    if (gestures.length > 0) return
    commitLiveEdit()
    push(subject.take())
  }

  /** Edits of the same fields in quick succession share one step. */
  function recordCoalesced(key: string): void {
    const atMs = Date.now()
    const goesOn = key === lastEdit.key && atMs - lastEdit.atMs < COALESCE_MS
    if (!goesOn) record()
    lastEdit = { key, atMs }
  }

  function beforeLiveWrite(): void {
    if (gestures.length > 0 || beforeLiveEdit) return
    forgetLastEdit()
    beforeLiveEdit = subject.take()
  }

  function begin(): void {
    if (gestures.length === 0) commitLiveEdit()
    forgetLastEdit()
    gestures.push({ before: subject.take(), putRestBack: subject.rememberRest() })
  }

  function end(): void {
    const gesture = gestures.pop()
    forgetLastEdit()
    if (gesture && gestures.length === 0 && pushIfChanged(gesture.before)) subject.settle()
  }

  function cancel(): void {
    const gesture = gestures.pop()
    if (!gesture) return
    forgetLastEdit()
    subject.apply(gesture.before)
    gesture.putRestBack()
  }

  /** Moves one step from a stack to the other. What an open gesture has done so far is a step of its own. */
  function travel(direction: 'undo' | 'redo'): void {
    forgetLastEdit()
    commitLiveEdit()
    const outermost = gestures[0]
    if (outermost) pushIfChanged(outermost.before)
    heldDepth = null

    const [from, to] = direction === 'undo' ? [undoSteps, redoSteps] : [redoSteps, undoSteps]
    const step = from.pop()
    if (!step) return
    to.push(subject.take())
    subject.apply(step)
    settled()
    gestures = gestures.map(gesture => ({ ...gesture, before: step }))
  }

  return {
    record,
    recordCoalesced,
    beforeLiveWrite,
    commitLiveEdit,
    begin,
    end,
    cancel,
    undo: () => travel('undo'),
    redo: () => travel('redo'),

    asOneStep<T>(work: () => T): T {
      begin()
      const depth = gestures.length
      try {
        const result = work()
        end()
        return result
      } catch (error) {
        if (gestures.length >= depth) cancel()
        throw error
      }
    },

    get canUndo() {
      return counts.undo > 0
    },
    get canRedo() {
      return counts.redo > 0
    },
    /** Reading it suspends the limit on steps until `coalesce` is called with what was read. */
    get depth() {
      heldDepth = Math.min(heldDepth ?? Infinity, undoSteps.length)
      return counts.undo
    },

    coalesce(depth: number): void {
      forgetLastEdit()
      commitLiveEdit()
      undoSteps = undoSteps.slice(0, depth + 1)
      const folded = undoSteps[depth]
      if (folded && isBackAt(folded)) undoSteps.pop()
      if (heldDepth !== null && depth <= heldDepth) heldDepth = null
      settled()
    },

    clear(): void {
      undoSteps = []
      redoSteps = []
      gestures = []
      beforeLiveEdit = null
      heldDepth = null
      forgetLastEdit()
      settled()
    },

    /**
     * Carries a fact, such as the new id of an uploaded file, into every remembered state. `change` is given
     * a copy of each clip that `concerns` it.
     */
    revise(concerns: (clip: EditorClip) => boolean, change: (clip: EditorClip) => void): void {
      const revisions = new Map<EditorClip, EditorClip>()
      function revised(clip: EditorClip): EditorClip {
        if (!concerns(clip)) return clip
        const known = revisions.get(clip)
        if (known) return known
        const revision = copyOf(clip)
        change(revision)
        revisions.set(clip, revision)
        return revision
      }
      const inSnapshot = (snapshot: Snapshot) =>
        snapshot.clips.some(concerns) ? { ...snapshot, clips: snapshot.clips.map(revised) } : snapshot

      undoSteps = undoSteps.map(inSnapshot)
      redoSteps = redoSteps.map(inSnapshot)
      gestures = gestures.map(gesture => ({ ...gesture, before: inSnapshot(gesture.before) }))
      beforeLiveEdit &&= inSnapshot(beforeLiveEdit)
    },
  }
}

export type History = ReturnType<typeof createHistory>
