import type { DragPlan } from '../../model/store/dragPlan'
import { neighborLimits } from '../../model/store/placing'
import { trimWithin } from '../../model/store/trimming'
import type { EditorClip } from '../../model/types'

/** Where and how long a clip is shown while a gesture lasts: just as it will be once the gesture ends. */
export interface ClipPreview {
  trackId: string
  startMs: number
  durationMs: number
  inMs: number
}

export type ClipPreviews = Map<string, ClipPreview>

/** What previews are worked out from; plain records, as reactive ones are slow to read on every pointer move. */
export interface PreviewScene {
  clip(id: string): EditorClip | undefined
  /** In start order. */
  clipsOf(trackId: string): readonly EditorClip[]
  linkedWith(clip: EditorClip): readonly EditorClip[]
  /** The main track while it is kept without gaps. */
  magnetTrackId: string | null
}

const previewOf = ({ trackId, startMs, durationMs, inMs }: EditorClip): ClipPreview => ({
  trackId,
  startMs,
  durationMs,
  inMs,
})

/** Shows a clip at a start; what would lie before 0 is cut off its head. */
function placeAt(preview: ClipPreview, startMs: number, cutMs = 0): void {
  const lostMs = Math.max(cutMs, -startMs, 0)
  preview.startMs = Math.max(0, startMs)
  preview.durationMs -= lostMs
}

/**
 * What dropping a planned move leads to. The plan knows who moves and who steps aside; the magnetic track then
 * closes up, wherever on it a clip was let go.
 */
export function previewMove(scene: PreviewScene, plan: DragPlan): ClipPreviews {
  const previews: ClipPreviews = new Map()
  function previewFor(id: string): ClipPreview | undefined {
    const known = previews.get(id)
    if (known) return known
    const clip = scene.clip(id)
    if (!clip) return undefined
    const preview = previewOf(clip)
    previews.set(id, preview)
    return preview
  }

  for (const { id, startMs, cutMs } of [...plan.pushed, ...plan.moves]) {
    const preview = previewFor(id)
    if (preview) placeAt(preview, startMs, cutMs)
  }
  for (const { id, trackId } of plan.moves) {
    const preview = previewFor(id)
    if (preview && trackId) preview.trackId = trackId
  }
  const spawned = new Set(plan.moves.filter(({ trackId }) => !trackId).map(({ id }) => id))
  if (scene.magnetTrackId) closeUp(scene, scene.magnetTrackId, previewFor, previews, spawned)
  return previews
}

/** Lays the clips of the magnetic track end to end; what is linked to them moves along. */
function closeUp(
  scene: PreviewScene,
  magnetId: string,
  previewFor: (id: string) => ClipPreview | undefined,
  previews: ClipPreviews,
  spawned: ReadonlySet<string>,
): void {
  const arriving = [...previews.keys()].flatMap(id => {
    const clip = scene.clip(id)
    return clip && clip.trackId !== magnetId && previews.get(id)?.trackId === magnetId ? [clip] : []
  })
  const placeOf = (clip: EditorClip) => previews.get(clip.id) ?? clip
  const onMagnet = [...scene.clipsOf(magnetId), ...arriving]
    .filter(clip => placeOf(clip).trackId === magnetId && !spawned.has(clip.id))
    .sort((a, b) => placeOf(a).startMs - placeOf(b).startMs)

  let cursorMs = 0
  for (const clip of onMagnet) {
    const shiftMs = Math.round(cursorMs - placeOf(clip).startMs)
    if (shiftMs !== 0) {
      for (const member of scene.linkedWith(clip)) {
        const preview = previewFor(member.id)
        if (preview) placeAt(preview, preview.startMs + shiftMs)
      }
    }
    const { startMs, durationMs } = placeOf(clip)
    cursorMs = startMs + durationMs
  }
}

export type TrimEdge = 'start' | 'end'

/**
 * What trimming a clip, and what is linked to it, by a pointer's travel leads to. On the magnetic track the
 * later clips already make way; a trimmed start stays under the pointer until the track closes up.
 */
export function previewTrim(
  scene: PreviewScene,
  clip: EditorClip,
  edge: TrimEdge,
  deltaMs: number,
): { previews: ClipPreviews; atCap: boolean } {
  const previews: ClipPreviews = new Map()
  const members = scene.linkedWith(clip)
  const magnetic = members.find(
    ({ trackId, sourceType }) => trackId === scene.magnetTrackId && sourceType !== 'ai-video',
  )

  // The magnetic clip comes first: what follows it makes room for its partners too.
  let grownMs = 0
  if (magnetic) {
    const trimmed = trimmedCopy(scene, magnetic, edge, deltaMs, 0, previews)
    previews.set(magnetic.id, previewOf(trimmed))
    grownMs = trimmed.durationMs - magnetic.durationMs
    if (edge === 'end' && grownMs !== 0) shiftFollowers(scene, magnetic, members, grownMs, previews)
  }
  for (const member of members) {
    if (member === magnetic) continue
    const roomMs = edge === 'start' ? Math.max(0, grownMs) : 0
    previews.set(member.id, previewOf(trimmedCopy(scene, member, edge, deltaMs, roomMs, previews)))
  }

  return { previews, atCap: isAtCap(clip, previews.get(clip.id), edge, deltaMs) }
}

/** The clip as the store would trim it, while its neighbours stand where the previews show them. */
function trimmedCopy(
  scene: PreviewScene,
  clip: EditorClip,
  edge: TrimEdge,
  deltaMs: number,
  extraRoomMs: number,
  previews: ClipPreviews,
): EditorClip {
  const copy = { ...clip }
  const neighbours = scene.clipsOf(clip.trackId).map(other => {
    const preview = other.id === clip.id ? undefined : previews.get(other.id)
    return preview ? { ...other, ...preview } : other
  })
  const limits = neighborLimits(neighbours, clip)
  limits.prevEndMs -= extraRoomMs
  trimWithin(copy, edge, deltaMs, limits, clip.trackId === scene.magnetTrackId)
  return copy
}

function shiftFollowers(
  scene: PreviewScene,
  clip: EditorClip,
  trimmed: readonly EditorClip[],
  byMs: number,
  previews: ClipPreviews,
): void {
  for (const later of scene.clipsOf(clip.trackId)) {
    if (later === clip || later.startMs < clip.startMs) continue
    for (const member of scene.linkedWith(later)) {
      if (trimmed.includes(member) || previews.has(member.id)) continue
      const preview = previewOf(member)
      placeAt(preview, member.startMs + byMs)
      previews.set(member.id, preview)
    }
  }
}

/** Whether the pointer pulls the edge outwards, further than it can follow. */
function isAtCap(clip: EditorClip, trimmed: ClipPreview | undefined, edge: TrimEdge, deltaMs: number): boolean {
  if (!trimmed || clip.sourceType === 'ai-video') return false
  if (edge === 'start') return clip.startMs + deltaMs < trimmed.startMs - 1
  // At its end only the source is a limit worth naming: a neighbour can be seen.
  const sourceEnd = { ...clip }
  trimWithin(sourceEnd, edge, deltaMs, { prevEndMs: 0, nextStartMs: Infinity }, true)
  return clip.durationMs + deltaMs > sourceEnd.durationMs + 1
}
