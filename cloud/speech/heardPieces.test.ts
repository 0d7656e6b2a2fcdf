/*
 * Checks how a clip is cut into pieces of one speed and volume, and that pieces without sound are
 * left out.
 */
import { expect, test } from 'vitest'
import { heardPieces, type PayloadClip } from './heardPieces'

const clip = { orgFileId: 'talk', startMs: 1000, durationMs: 1000, inMs: 200 }

/** Each piece as "timeline start+length < source start × speed @ volume". */
const heard = (more: Partial<PayloadClip>) =>
  heardPieces({ ...clip, ...more }).map(
    ({ startMs, durationMs, sourceMs, speed, volume }) =>
      `${startMs}+${durationMs} < ${Math.round(sourceMs)} ×${speed} @${volume}`,
  )

/**
 * Pieces of 500 ms take the speed at their middle: 1.5, then 2.5. The first uses up 750 ms of the
 * file, so the second begins at 200 + 750 = 950; backwards, the first begins at 200 + 2000 - 750 =
 * 1450.
 */
const ramp = {
  points: [
    { atPct: 0, speed: 1 },
    { atPct: 1, speed: 3 },
  ],
  smooth: false,
}
/**
 * The last keyframe has no volume and is ignored; all after 400 ms is silent and dropped.
 */
const ducked = [{ atMs: 0, volume: 1 }, { atMs: 400, volume: 0 }, { atMs: 900, volume: 0 }, { atMs: 950 }]
test.each([
  { what: 'plain', more: { volume: 0.5 }, pieces: ['1000+1000 < 200 ×1 @0.5'] },
  { what: 'muted', more: { muted: true }, pieces: [] },
  { what: 'silent', more: { volume: 0 }, pieces: [] },
  {
    what: 'faster and faster',
    more: { speedCurve: ramp },
    pieces: ['1000+500 < 200 ×1.5 @1', '1500+500 < 950 ×2.5 @1'],
  },
  {
    what: 'the same backwards',
    more: { speedCurve: ramp, reversed: true },
    pieces: ['1000+500 < 1450 ×1.5 @1', '1500+500 < 200 ×2.5 @1'],
  },
  { what: 'faded by keyframes', more: { keyframes: ducked }, pieces: ['1000+400 < 200 ×1 @0.5'] },
])('a clip that is $what', ({ more, pieces }) => expect(heard(more)).toEqual(pieces))
