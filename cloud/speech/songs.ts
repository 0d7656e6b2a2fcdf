import type { HeardPiece } from './heardPieces'
import { levelsOf } from './speechStretches'
import type { HeardSound } from './voiceActivity'

const voicedFrom = 0.5
/** Speech is recognised without a doubt nearly all the time, even in noise; singing seldom is. */
const surelySpoken = 0.88
/** Between its words a song goes on nearly as loud. */
const quieterDb = 10

/**
 * Takes the voices out of songs, which say nothing that belongs in captions. Singing that belongs to a picture is left
 * as it is, or its film would count as a pause. `startMs` is where the sound begins on the timeline.
 */
export function silenceSongs(pieces: readonly HeardPiece[], startMs: number, sound: HeardSound): void {
  const { samples, activity } = sound
  const levels = levelsOf(samples, activity.length)
  const sounds = pieces.filter(piece => piece.isOnlySound)
  for (const recording of new Set(sounds.map(({ fileId }) => fileId))) {
    const frames = sounds
      .filter(({ fileId }) => fileId === recording)
      .flatMap(piece => framesOf(piece, startMs))
    if (isSong(frames, levels, activity)) for (const frame of frames) activity[frame] = 0
  }
}

function framesOf(piece: HeardPiece, startMs: number): number[] {
  const first = Math.round((piece.startMs - startMs) / 10)
  return Array.from({ length: Math.round(piece.durationMs / 10) }, (_, index) => first + index)
}

function isSong(frames: readonly number[], levels: Float32Array, activity: Float32Array): boolean {
  const voiced = frames.filter(frame => (activity[frame] ?? 0) >= voicedFrom)
  const others = frames.filter(frame => (activity[frame] ?? 1) < voicedFrom)
  const sureness = voiced.reduce((sum, frame) => sum + (activity[frame] ?? 0), 0) / voiced.length
  return sureness < surelySpoken && middleLevel(others, levels) > middleLevel(voiced, levels) - quieterDb
}

function middleLevel(frames: readonly number[], levels: Float32Array): number {
  const sorted = frames.map(frame => levels[frame] ?? 0).sort((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? 0
}
