import { toRaw } from 'vue'
import { defaultTransform } from '../motion/transform'
import { roundTo } from '../numbers'
import type { AspectKey, EditorClip, EditorComposition, EditorTrack } from '../types'
import type { CaptionSets } from './captionSegments'
import { copyOf, sameContent } from './copies'

/** What one undo step brings back. Snapshots share the copies of the clips that did not change between them. */
export interface Snapshot {
  readonly tracks: readonly EditorTrack[]
  readonly clips: readonly EditorClip[]
  readonly width: number
  readonly height: number
  readonly fps: number
  readonly extraAspects: readonly AspectKey[]
  readonly snapMode: boolean
  readonly captions: CaptionSets
}

interface SnapshotSource {
  composition: EditorComposition
  captions: { value: CaptionSets }
}

/** Takes and applies snapshots, copying only the clips that changed since they were last copied. */
export function createSnapshots({ composition, captions }: SnapshotSource) {
  const lastCopies = new WeakMap<EditorClip, EditorClip>()

  function copied(live: EditorClip): EditorClip {
    const clip = toRaw(live)
    const last = lastCopies.get(clip)
    if (last && sameContent(clip, last)) return last
    const copy = copyOf(clip)
    lastCopies.set(clip, copy)
    return copy
  }

  function take(): Snapshot {
    const { tracks, clips, width, height, fps, extraAspects, snapMode } = toRaw(composition)
    return {
      tracks: copyOf(tracks),
      clips: toRaw(clips).map(copied),
      width,
      height,
      fps,
      extraAspects: [...extraAspects],
      snapMode: snapMode === true,
      captions: toRaw(captions.value),
    }
  }

  /** Clips that are as they were keep their records, so that whoever shows them has nothing to do. */
  function apply(snapshot: Snapshot): void {
    const live = new Map(toRaw(composition.clips).map(clip => [clip.id, toRaw(clip)]))
    composition.clips = snapshot.clips.map(copy => {
      const clip = live.get(copy.id)
      if (clip && sameContent(clip, copy)) return clip
      const renewed = copyOf(copy)
      lastCopies.set(renewed, copy)
      return renewed
    })
    composition.tracks = copyOf(snapshot.tracks) as EditorTrack[]
    if (snapshot.width) composition.width = snapshot.width
    if (snapshot.height) composition.height = snapshot.height
    composition.fps = snapshot.fps
    composition.extraAspects = [...snapshot.extraAspects]
    composition.snapMode = snapshot.snapMode
    captions.value = snapshot.captions
  }

  return { take, apply }
}

/** A clip as it is apart from what a control leaves behind once its value is back where it was. */
function withUsualValues(clip: EditorClip, isMain: boolean): EditorClip {
  const { startMs, durationMs, speed = 1, fadeInMs = 0, fadeOutMs = 0, fadeInCurve, fadeOutCurve } = clip
  return {
    ...clip,
    startMs: roundTo(startMs, 3),
    durationMs: roundTo(durationMs, 3),
    speed: roundTo(speed, 6),
    fadeInMs,
    fadeOutMs,
    fadeInCurve: fadeInMs > 0 ? fadeInCurve : undefined,
    fadeOutCurve: fadeOutMs > 0 ? fadeOutCurve : undefined,
    transform: { rotateDeg: 0, ...(clip.transform ?? defaultTransform(isMain)) },
  }
}

function sameClips(a: Snapshot, b: Snapshot): boolean {
  const mainId = a.tracks.find(({ isMain }) => isMain)?.id
  return (
    a.clips.length === b.clips.length &&
    a.clips.every((clip, i) => {
      const other = b.clips[i]
      if (!other || sameContent(clip, other)) return other !== undefined
      const isMain = clip.trackId === mainId
      return sameContent(withUsualValues(clip, isMain), withUsualValues(other, isMain))
    })
  )
}

/** Whether there is nothing between two states that somebody would want to undo. */
export function sameState(a: Snapshot, b: Snapshot): boolean {
  return (
    a.width === b.width &&
    a.height === b.height &&
    a.fps === b.fps &&
    sameContent(a.extraAspects, b.extraAspects) &&
    a.snapMode === b.snapMode &&
    sameContent(a.captions, b.captions) &&
    sameContent(a.tracks, b.tracks) &&
    sameClips(a, b)
  )
}
