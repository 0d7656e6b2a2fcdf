/*
 * Describes a film or picture to the page by its length, facts and small JPEG frames, and a sound
 * by its peaks. LocalMedia first turns the address into a path; without a grant or an FFmpeg the
 * answer is null. Looks wait for each other in one queue, while listening starts at once beside
 * it.
 */
import type { MediaLook, MediaLookCalls, PictureLook } from '../bridge/mediaLook'
import { isBrokenOff } from '../media/brokenOff'
import { endOfLastPacketMs } from '../media/lastPacket'
import type { PictureFacts } from '../media/mediaFacts'
import { runFfmpeg } from '../media/startFfmpeg'
import type { Answers } from './calls'
import type { LocalMedia } from './localMedia'
import { loudnessOf } from './loudness'
import { probeFacts } from './render/probe'

const mostFrames = 12
const patienceMs = 20_000
/**
 * One frame, 200 pixels wide, written to standard output; -2 keeps the proportions and makes the
 * height even.
 */
const picture = ['-frames:v', '1', '-vf', 'scale=200:-2', '-f', 'mjpeg', '-q:v', '6', 'pipe:1']

export function mediaLookAnswers(
  media: LocalMedia,
  findFfmpeg: () => string | null,
): Answers<MediaLookCalls> {
  const fileOf = (url: unknown) => (typeof url === 'string' ? media.pathForUrl(url) : null)
  /** The page asks for looks into whole libraries; they come one at a time. */
  let last: Promise<unknown> = Promise.resolve()
  return {
    'tovu:look-into-media': (_from, url, frames) => {
      const file = fileOf(url)
      const ffmpeg = findFfmpeg()
      if (!file || !ffmpeg) return null
      // What is not a number counts as 0, and the rest is cut to 0 to 12: 2.9 gives 2, -3 gives 0,
      // 50 gives 12.
      const count = Math.min(mostFrames, Math.max(0, Math.floor(Number(frames) || 0)))
      const look = last.then(() => lookInto(ffmpeg, file, count))
      // The queue forgets a failure so that later looks still run; the caller gets it through
      // `look`.
      last = look.catch(() => {})
      return look
    },
    'tovu:listen-to-media': (_from, url, fromMs, lengthMs) => {
      const file = fileOf(url)
      const ffmpeg = findFfmpeg()
      return file && ffmpeg ? loudnessOf(ffmpeg, file, Number(fromMs), Number(lengthMs)) : null
    },
  }
}

async function lookInto(ffmpeg: string, file: string, count: number): Promise<MediaLook | null> {
  const facts = await probeFacts(ffmpeg, file)
  if (!facts) return null
  // A broken-off file may still state its full length, so its last packet is measured instead, as
  // it is when no length is told.
  const toldMs = (await isBrokenOff(file)) ? null : facts.durationMs
  const durationMs = toldMs ?? (await endOfLastPacketMs(ffmpeg, file))
  if (!durationMs) return null
  const frames: string[] = []
  for (let i = 0; facts.picture && i < count; i++) {
    // The middle of each equal part: 2000 ms and 3 frames give 0.333, 1.000 and 1.667 s.
    const atS = (durationMs * (i + 0.5)) / count / 1000
    const input = { file, options: ['-ss', atS.toFixed(3)] }
    const ran = await runFfmpeg(ffmpeg, { inputs: [input], output: picture }, { timeout: patienceMs })
    // The first failure ends the loop, and the frames gathered so far are kept.
    if (!ran.isDone || ran.output.length === 0) break
    frames.push(`data:image/jpeg;base64,${ran.output.toString('base64')}`)
  }
  return { durationMs, picture: facts.picture && lookOf(facts.picture), frames }
}

function lookOf({ width, height, alpha, matrix, hdr }: PictureFacts): PictureLook {
  return { width, height, ...(alpha && { alpha }), ...(matrix && { matrix }), ...(hdr && { hdr }) }
}
