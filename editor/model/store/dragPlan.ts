import { MAX_LAYERS_PER_KIND } from '../limits'
import { clipEndMs } from '../media'
import type { EditorClip, EditorTrack, TrackKind } from '../types'
import { isSwitchedOff } from './layers'
import { collides, firstFreeStart, isFree, middleOf } from './placing'

/** Where every clip of a drag would land. Times are whole milliseconds on the timeline. */
export interface DragPlan {
  moves: DragMove[]
  /** Clips in the way that would be thrown onto a new layer, at their own time. */
  displaced: { id: string; spawnKey: string; startMs: number }[]
  /** Clips in the way that would shift along their own layer. */
  pushed: PushedClip[]
  spawns: LayerSpawn[]
  /** The time to mark: where the drag snapped, inserts or was stopped. */
  snapMs: number | null
  snapClipIds: string[]
  /** True when a collision shortened the move. */
  blocked: boolean
  snapLatch: SnapLatch | null
}

interface DragMove {
  id: string
  /** What would start before 0 and is cut off the clip's head, so that it stays with what it is linked to. */
  cutMs?: number
  /** Null when the clip lands on a layer that the plan creates. */
  trackId: string | null
  spawnKey: string | null
  startMs: number
}

interface PushedClip {
  id: string
  startMs: number
  cutMs?: number
}

interface LayerSpawn {
  key: string
  kind: TrackKind
  anchorTrackId: string | null
  place: 'above' | 'below'
  autoCreated: boolean
}

export interface SnapLatch {
  at: number
  edge: 'start' | 'end'
}

export interface DragOptions {
  /** The layer the held clip is dropped on; the other clips keep theirs. */
  targetTrackId?: string | null
  /** Puts the held clip onto a new layer of its kind. */
  newLayer?: 'above' | 'below' | null
  /** The main track while it is magnetic. */
  magnetTrackId?: string | null
  snapEnabled?: boolean
  snapTolMs?: number
  /** How far a held snap target lets go; `snapTolMs` when absent. */
  snapReleaseMs?: number
  snapLatch?: SnapLatch | null
  /** The delta of this drag's plan before. */
  prevDeltaMs?: number
  playheadMs?: number
  /** An overlapped neighbour steps aside on its own layer instead of moving to a new one. */
  pushNeighbors?: boolean
  /** An overlap shorter than this stops the drag. */
  displaceMinMs?: number
}

/** What a plan is made from: plain records, since reading reactive ones would be felt on every pointer move. */
export interface DragScene {
  clips: readonly EditorClip[]
  tracks: readonly EditorTrack[]
  clip(id: string): EditorClip | undefined
  /** In start order. */
  clipsOf(trackId: string): readonly EditorClip[]
  linkedWith(clip: EditorClip): readonly EditorClip[]
}

/** Clips whose edge is this near to the marked time touch it. */
const TOUCH_MS = 1
/** How often a plan gives way to what it ran into before it takes the first free place. */
const MAX_PASSES = 4
const PRIMARY_SPAWN = 'primary-new'

const isNear = (oneMs: number, otherMs: number) => Math.abs(oneMs - otherMs) <= TOUCH_MS

function emptyPlan(): DragPlan {
  return {
    moves: [],
    displaced: [],
    pushed: [],
    spawns: [],
    snapMs: null,
    snapClipIds: [],
    blocked: false,
    snapLatch: null,
  }
}

/** A start in whole milliseconds from 0. A linked clip that would start earlier loses that part. */
function placed(clip: EditorClip, startMs: number): { startMs: number; cutMs?: number } {
  const whole = Math.round(startMs)
  if (whole >= 0) return { startMs: whole }
  return { startMs: 0, ...(clip.linkGroupId && { cutMs: -whole }) }
}

/** The drag of one or more clips by a delta. */
interface Drag {
  scene: DragScene
  options: DragOptions
  moving: EditorClip[]
  movingIds: ReadonlySet<string>
  anchor: EditorClip
  /** The clips of a layer that do not move, in start order. */
  staying(trackId: string): readonly EditorClip[]
  /** No clip may start before 0, so the delta is at least this. */
  lowestMs: number
}

/** Works out where the clips land and who steps aside, without changing anything. */
export function planDrag(
  scene: DragScene,
  clipIds: readonly string[],
  anchorId: string,
  requestedMs: number,
  options: DragOptions = {},
): DragPlan {
  const moving = [...new Set(clipIds)].flatMap(id => scene.clip(id) ?? [])
  const anchor = moving.find(({ id }) => id === anchorId)
  if (!anchor || !Number.isFinite(requestedMs)) return emptyPlan()
  const lowestMs = -Math.min(...moving.map(({ startMs }) => startMs))
  const movingIds = new Set(moving.map(({ id }) => id))
  const layers = new Map<string, readonly EditorClip[]>()
  const staying = (trackId: string) => {
    const known = layers.get(trackId)
    if (known) return known
    const clips = scene.clipsOf(trackId).filter(({ id }) => !movingIds.has(id))
    layers.set(trackId, clips)
    return clips
  }
  const drag: Drag = { scene, options, moving, movingIds, anchor, staying, lowestMs }
  const deltaMs = Math.max(requestedMs, lowestMs)

  const { magnetTrackId, newLayer, targetTrackId } = options
  const staysOnMagnet = !newLayer && (!targetTrackId || targetTrackId === magnetTrackId)
  if (magnetTrackId && anchor.trackId === magnetTrackId && staysOnMagnet) {
    return planReorder(drag, magnetTrackId, requestedMs) // a long clip gets to the front only from beyond 0
  }
  return planPlacement(drag, deltaMs)
}

/** On the magnetic layer a drag changes the order of the clips, which stay end to end. */
function planReorder(
  { scene, moving, movingIds, anchor }: Drag,
  magnetId: string,
  deltaMs: number,
): DragPlan {
  const layer = scene.clipsOf(magnetId)
  const others = layer.filter(({ id }) => !movingIds.has(id))
  const block = layer.filter(({ id }) => movingIds.has(id))
  const index = others.filter(other => middleOf(other) < middleOf(anchor) + deltaMs).length

  const starts = new Map<string, number>()
  let cursorMs = 0
  for (const clip of others.toSpliced(index, 0, ...block)) {
    starts.set(clip.id, cursorMs)
    cursorMs += clip.durationMs
  }
  const startOf = (clip: EditorClip) => Math.round(starts.get(clip.id) ?? clip.startMs)
  const shiftOf = (clip: EditorClip) => (starts.get(clip.id) ?? clip.startMs) - clip.startMs
  /** Each sound goes with its own picture, everything else with the held clip. */
  const leaderOf = (clip: EditorClip) => scene.linkedWith(clip).find(({ id }) => starts.has(id)) ?? anchor

  const plan = emptyPlan()
  plan.moves = moving.map(clip => ({
    id: clip.id,
    trackId: clip.trackId,
    spawnKey: null,
    ...(starts.has(clip.id)
      ? { startMs: startOf(clip) }
      : placed(clip, clip.startMs + shiftOf(leaderOf(clip)))),
  }))
  plan.pushed = others
    .filter(clip => startOf(clip) !== Math.round(clip.startMs))
    .map(clip => ({ id: clip.id, startMs: startOf(clip) }))
  const insertionMs = startOf(block[0] ?? anchor)
  const blockEndMs = insertionMs + Math.round(block.reduce((sum, clip) => sum + clip.durationMs, 0))
  plan.snapMs = insertionMs
  plan.snapClipIds = others
    .filter(clip => isNear(startOf(clip) + clip.durationMs, insertionMs) || isNear(startOf(clip), blockEndMs))
    .map(({ id }) => id)
  letPartnersFollow(scene, movingIds, plan)
  return plan
}

/** What is linked to a pushed clip moves by the same shift. */
function letPartnersFollow(scene: DragScene, movingIds: ReadonlySet<string>, plan: DragPlan): void {
  const named = new Set([...movingIds, ...plan.pushed.map(({ id }) => id)])
  const followers: PushedClip[] = []
  for (const { id, startMs } of plan.pushed) {
    const clip = scene.clip(id)
    if (!clip?.linkGroupId || startMs === clip.startMs) continue
    for (const partner of scene.linkedWith(clip)) {
      if (named.has(partner.id)) continue
      named.add(partner.id)
      followers.push({ id: partner.id, ...placed(partner, partner.startMs + startMs - clip.startMs) })
    }
  }
  plan.pushed.push(...followers)
}

function clipsTouching({ scene, movingIds }: Drag, atMs: number): string[] {
  return scene.clips
    .filter(clip => !movingIds.has(clip.id) && (isNear(clip.startMs, atMs) || isNear(clipEndMs(clip), atMs)))
    .map(({ id }) => id)
}

/** The edges of a clip, or the one that is dragged alone. */
type SnapEdges = readonly { edge: SnapLatch['edge']; atMs: number }[]

export const deltaToSnap = ({ at, edge }: SnapLatch, edges: SnapEdges) =>
  at - (edges.find(one => one.edge === edge)?.atMs ?? at)

/** The target that an edge snaps to when it is dragged by a delta. */
export function findSnap(
  edges: SnapEdges,
  deltaMs: number,
  others: readonly EditorClip[],
  options: DragOptions,
): SnapLatch | null {
  const {
    snapEnabled,
    snapTolMs = 0,
    snapReleaseMs = snapTolMs,
    snapLatch,
    prevDeltaMs,
    playheadMs = 0,
  } = options
  if (!snapEnabled || snapTolMs <= 0) return null
  if (snapLatch && Math.abs(deltaToSnap(snapLatch, edges) - deltaMs) <= Math.max(0, snapReleaseMs)) {
    return snapLatch
  }

  const targets = [0, playheadMs, ...others.flatMap(clip => [clip.startMs, clipEndMs(clip)])]
  let best: { latch: SnapLatch; distanceMs: number } | null = null
  for (const at of targets) {
    for (const { edge, atMs } of edges) {
      const distanceMs = Math.abs(at - atMs - deltaMs)
      if (distanceMs > snapTolMs || (best && distanceMs >= best.distanceMs)) continue
      // A target that the drag is moving away from does not catch it.
      if (prevDeltaMs !== undefined && distanceMs > Math.abs(at - atMs - prevDeltaMs)) continue
      best = { latch: { at, edge }, distanceMs }
    }
  }
  return best?.latch ?? null
}

/** Where the held clip snaps to, with the delta that brings it there. */
function snapOfHeld(drag: Drag, deltaMs: number): { latch: SnapLatch; deltaMs: number } | null {
  const { scene, options, movingIds, anchor, lowestMs } = drag
  const edges: SnapEdges = [
    { edge: 'start', atMs: anchor.startMs },
    { edge: 'end', atMs: clipEndMs(anchor) },
  ]
  const others = scene.clips.filter(({ id }) => !movingIds.has(id))
  const latch = findSnap(edges, deltaMs, others, options)
  const snappedMs = latch && deltaToSnap(latch, edges)
  return latch && snappedMs !== null && snappedMs >= lowestMs ? { latch, deltaMs: snappedMs } : null
}

/** A delta that ends a collision, and the edge it stops at. */
interface Way {
  deltaMs: number
  atMs: number
}

function planPlacement(drag: Drag, rawDeltaMs: number): DragPlan {
  const { scene, options, movingIds, anchor, lowestMs } = drag
  const plan = emptyPlan()
  const mark = (atMs: number) => {
    plan.snapMs = atMs
    plan.snapClipIds = clipsTouching(drag, atMs)
  }

  const snap = snapOfHeld(drag, rawDeltaMs)
  let deltaMs = snap?.deltaMs ?? rawDeltaMs
  if (snap) {
    plan.snapLatch = snap.latch
    mark(snap.latch.at)
  }
  if (options.newLayer) {
    const kind = scene.tracks.find(({ id }) => id === anchor.trackId)?.kind ?? 'video'
    plan.spawns = [
      { key: PRIMARY_SPAWN, kind, anchorTrackId: null, place: options.newLayer, autoCreated: false },
    ]
  }

  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const { stop, after } = planPass(drag, plan, deltaMs, rawDeltaMs)
    if (after && Math.round(after.deltaMs) !== Math.round(deltaMs)) {
      deltaMs = Math.max(after.deltaMs, lowestMs)
      mark(after.atMs)
    } else if (stop) {
      const shortened = deltaMs >= 0 ? Math.min(deltaMs, stop.deltaMs) : Math.max(deltaMs, stop.deltaMs)
      deltaMs = Math.max(shortened, lowestMs)
      plan.blocked = true
      mark(stop.atMs)
    } else {
      letPartnersFollow(scene, movingIds, plan)
      return plan
    }
  }

  letPartnersFollow(scene, movingIds, plan)
  const held = plan.moves.find(({ id }) => id === anchor.id)
  if (held?.trackId) {
    const others = scene.clipsOf(held.trackId).filter(({ id }) => id !== anchor.id)
    const startMs = Math.ceil(firstFreeStart(others, held.startMs, anchor.durationMs))
    const shiftMs = startMs - held.startMs
    const partners = new Set(scene.linkedWith(anchor).map(({ id }) => id))
    for (const move of plan.moves) if (partners.has(move.id)) move.startMs += shiftMs
  }
  return plan
}

/** Places all clips at a delta and lets neighbours step aside. Answers the ways out of collisions that are left. */
function planPass(
  drag: Drag,
  plan: DragPlan,
  deltaMs: number,
  rawDeltaMs: number,
): { stop?: Way; after?: Way } {
  const { scene, options, moving, anchor, staying } = drag
  const { magnetTrackId, newLayer, targetTrackId, pushNeighbors, displaceMinMs = 0 } = options
  const pushed = new Map<string, number>()
  const displaced = new Set<string>()
  let stop: Way | undefined
  let after: Way | undefined

  plan.spawns = plan.spawns.filter(({ key }) => key === PRIMARY_SPAWN)
  plan.moves = moving.map(clip => {
    const isHeld = clip === anchor
    const trackId = isHeld ? (newLayer ? null : (targetTrackId ?? clip.trackId)) : clip.trackId
    const startMs = Math.max(0, Math.round(clip.startMs + deltaMs))
    return { id: clip.id, trackId, spawnKey: isHeld && newLayer ? PRIMARY_SPAWN : null, startMs }
  })

  const kindOf = (trackId: string) => scene.tracks.find(({ id }) => id === trackId)?.kind ?? 'video'

  if (magnetTrackId && anchor.trackId === magnetTrackId) {
    let cursorMs = 0
    for (const clip of staying(magnetTrackId)) {
      if (Math.round(clip.startMs) !== Math.round(cursorMs)) pushed.set(clip.id, Math.round(cursorMs))
      cursorMs += clip.durationMs
    }
  }

  function canSpawn(kind: TrackKind): boolean {
    const planned = plan.spawns.filter(spawn => spawn.kind === kind).length
    return scene.tracks.filter(track => track.kind === kind).length + planned < MAX_LAYERS_PER_KIND
  }

  /** Plans a layer beside another; false when there are too many already. */
  function spawnBeside(trackId: string, key: string): boolean {
    if (plan.spawns.some(spawn => spawn.key === key)) return true
    const kind = kindOf(trackId)
    if (!canSpawn(kind)) return false
    const place = kind === 'audio' ? 'below' : 'above'
    plan.spawns.push({ key, kind, anchorTrackId: trackId, place, autoCreated: true })
    return true
  }

  function movePartnerAway(move: DragMove, clip: EditorClip, trackId: string): boolean {
    const from = scene.tracks.find(({ id }) => id === trackId)
    const free = scene.tracks.find(track => {
      const { id, kind } = track
      if (id === trackId || kind !== from?.kind || isSwitchedOff(track) !== isSwitchedOff(from)) return false
      const planned = plan.moves.filter(other => other !== move && other.trackId === id)
      return (
        isFree(staying(id), move.startMs, clip.durationMs) &&
        planned.every(other => {
          const lengthMs = scene.clip(other.id)?.durationMs ?? 0
          return !collides(move.startMs, clip.durationMs, other.startMs, lengthMs)
        })
      )
    })
    if (free) {
      move.trackId = free.id
      return true
    }
    const key = `partner:${clip.id}`
    if (!spawnBeside(trackId, key)) return false
    Object.assign(move, { trackId: null, spawnKey: key })
    return true
  }

  function pushRight(clips: readonly EditorClip[], fromMs: number): void {
    let cursorMs = fromMs
    for (const clip of clips) {
      const atMs = Math.max(pushed.get(clip.id) ?? clip.startMs, Math.round(cursorMs))
      if (atMs === clip.startMs && clip.startMs >= cursorMs) return
      if (atMs !== clip.startMs) pushed.set(clip.id, atMs)
      cursorMs = atMs + clip.durationMs
    }
  }

  for (const move of plan.moves) {
    const clip = scene.clip(move.id)
    const { trackId } = move
    if (!clip || trackId === null) continue
    const isPartner =
      clip !== anchor && clip.linkGroupId !== undefined && clip.linkGroupId === anchor.linkGroupId
    if (isPartner && pushNeighbors) continue

    const layer = staying(trackId)
    for (const [i, neighbour] of layer.entries()) {
      const atMs = pushed.get(neighbour.id) ?? neighbour.startMs
      if (displaced.has(neighbour.id) || !collides(move.startMs, clip.durationMs, atMs, neighbour.durationMs))
        continue

      const neighbourEndMs = atMs + neighbour.durationMs
      const stopHere = () => {
        const edgeMs = deltaMs >= 0 ? atMs : neighbourEndMs
        const way = { atMs: edgeMs, deltaMs: edgeMs - (deltaMs >= 0 ? clipEndMs(clip) : clip.startMs) }
        if (!stop || Math.abs(way.deltaMs) < Math.abs(stop.deltaMs)) stop = way
      }
      const overlapMs =
        Math.min(move.startMs + clip.durationMs, neighbourEndMs) - Math.max(move.startMs, atMs)
      if (overlapMs < Math.min(displaceMinMs, Math.min(clip.durationMs, neighbour.durationMs) / 2)) stopHere()
      else if (isPartner && movePartnerAway(move, clip, trackId)) break
      else if (pushNeighbors) {
        if (middleOf(clip) + rawDeltaMs < atMs + neighbour.durationMs / 2) {
          pushRight(layer.slice(i), move.startMs + clip.durationMs)
        } else {
          const way = { deltaMs: neighbourEndMs - clip.startMs, atMs: neighbourEndMs }
          if (!after || way.deltaMs > after.deltaMs) after = way
        }
      } else {
        const key = `disp:${trackId}`
        if (spawnBeside(trackId, key)) displaced.add(neighbour.id)
        else stopHere()
      }
    }
  }

  plan.displaced = [...displaced].flatMap(id => {
    const clip = scene.clip(id)
    return clip ? [{ id, spawnKey: `disp:${clip.trackId}`, startMs: clip.startMs }] : []
  })
  plan.pushed = [...pushed].map(([id, startMs]) => ({ id, startMs }))
  return { stop, after }
}
