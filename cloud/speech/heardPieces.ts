import { fields, flag, listOf, type Passed, type Shape, text } from '../shapes'

const anyNumber: Shape<number> = { type: 'number' }

const speedCurve = fields(
  { points: listOf(fields({ atPct: anyNumber, speed: anyNumber })) },
  { smooth: flag },
)

/** What is read of a clip in a render payload. */
export const payloadClip = fields(
  { startMs: anyNumber, durationMs: anyNumber },
  {
    sourceType: text(),
    orgFileId: text(),
    mimeType: text(),
    inMs: anyNumber,
    volume: anyNumber,
    muted: flag,
    speed: anyNumber,
    speedCurve,
    reversed: flag,
    keyframes: listOf(fields({ atMs: anyNumber }, { volume: anyNumber })),
  },
)

export type PayloadClip = Passed<typeof payloadClip>

/** Sound of one file that plays at one speed. */
export interface HeardPiece {
  fileId: string
  /** Its place on the timeline. */
  startMs: number
  durationMs: number
  /** Where it begins in the file. */
  sourceMs: number
  speed: number
  volume: number
  reversed: boolean
  /** A sound file, with no picture of its own. */
  isOnlySound: boolean
}

/** Along a speed curve, sound this long is near enough to one speed. */
const curvePieceMs = 500
const slowest = 0.25
const fastest = 4

/** What a clip lets hear, in the order of the timeline. */
export function heardPieces(clip: PayloadClip): HeardPiece[] {
  const { orgFileId, mimeType, startMs, inMs, reversed } = clip
  if (!orgFileId || clip.muted || mimeType?.startsWith('image/')) return []
  const bounds = boundsOf(clip)
  let playedMs = 0
  const pieces = bounds.slice(1).map((toMs, index) => {
    const fromMs = bounds[index] ?? 0
    const middleMs = (fromMs + toMs) / 2
    const speed = speedAt(clip, middleMs / clip.durationMs)
    const piece = {
      fileId: orgFileId,
      startMs: startMs + fromMs,
      durationMs: toMs - fromMs,
      sourceMs: (inMs ?? 0) + playedMs,
      speed,
      volume: volumeAt(clip, middleMs),
      reversed: reversed ?? false,
      isOnlySound: mimeType?.startsWith('audio/') ?? false,
    }
    playedMs += piece.durationMs * speed
    return piece
  })
  for (const piece of reversed ? pieces : []) {
    const endMs = piece.sourceMs - (inMs ?? 0) + piece.durationMs * piece.speed
    piece.sourceMs = (inMs ?? 0) + playedMs - endMs
  }
  return pieces.filter(({ volume }) => volume > 0)
}

/** Where a clip's speed or volume changes, in clip time. */
function boundsOf(clip: PayloadClip): number[] {
  const { durationMs } = clip
  const curved = clip.speedCurve ? Math.ceil(durationMs / curvePieceMs) : 1
  const steps = Array.from({ length: curved + 1 }, (_, index) => (index * durationMs) / curved)
  const changes = volumeKeyframes(clip).map(({ atMs }) => atMs)
  const inside = changes.filter(atMs => atMs > 0 && atMs < durationMs)
  return [...new Set([...steps, ...inside])].sort((a, b) => a - b)
}

function speedAt({ speed, speedCurve }: PayloadClip, place: number): number {
  const points = speedCurve?.points.map(({ atPct, speed: value }) => ({ at: atPct, value })) ?? []
  return Math.min(fastest, Math.max(slowest, along(points, place, speedCurve?.smooth) ?? speed ?? 1))
}

const volumeKeyframes = (clip: PayloadClip) =>
  clip.keyframes?.flatMap(({ atMs, volume }) => (volume == null ? [] : [{ atMs, volume }])) ?? []

function volumeAt(clip: PayloadClip, clipMs: number): number {
  const points = volumeKeyframes(clip).map(({ atMs, volume }) => ({ at: atMs, value: volume }))
  return along(points, clipMs) ?? clip.volume ?? 1
}

/** The value at a place between points; nothing without any. */
function along(
  points: readonly { at: number; value: number }[],
  place: number,
  isSmooth: boolean | null = false,
): number | undefined {
  const sorted = points.toSorted((a, b) => a.at - b.at)
  const after = sorted.find(({ at }) => at >= place) ?? sorted.at(-1)
  const before = sorted.findLast(({ at }) => at < place) ?? after
  if (!after || !before) return undefined
  const length = after.at - before.at
  const share = length > 0 ? (place - before.at) / length : 0
  return before.value + (after.value - before.value) * (isSmooth ? share * share * (3 - 2 * share) : share)
}
