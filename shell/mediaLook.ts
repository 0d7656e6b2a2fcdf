import type { MediaLook, MediaLookCalls } from '../bridge/mediaLook'
import { runFfmpeg } from '../media/startFfmpeg'
import type { Answers } from './calls'
import type { LocalMedia } from './localMedia'
import { probeDurationS } from './render/probe'

const mostFrames = 12
const patienceMs = 20_000
const picture = ['-frames:v', '1', '-vf', 'scale=200:-2', '-f', 'mjpeg', '-q:v', '6', 'pipe:1']

/** Answers for files that the page itself can't open, one at a time: it asks for whole libraries. */
export function mediaLookAnswers(
  media: LocalMedia,
  findFfmpeg: () => string | null,
): Answers<MediaLookCalls> {
  let last: Promise<unknown> = Promise.resolve()
  return {
    'tovu:look-into-media': (_from, url, frames) => {
      const file = typeof url === 'string' ? media.pathForUrl(url) : null
      const ffmpeg = findFfmpeg()
      if (!file || !ffmpeg) return null
      const count = Math.min(mostFrames, Math.max(0, Math.floor(Number(frames) || 0)))
      const look = last.then(() => lookInto(ffmpeg, file, count))
      last = look.catch(() => {})
      return look
    },
  }
}

async function lookInto(ffmpeg: string, file: string, count: number): Promise<MediaLook | null> {
  const lengthS = await probeDurationS(ffmpeg, file)
  if (!lengthS) return null
  const frames: string[] = []
  for (let i = 0; i < count; i++) {
    const atS = (lengthS * (i + 0.5)) / count
    const input = { file, options: ['-ss', atS.toFixed(3)] }
    const ran = await runFfmpeg(ffmpeg, { inputs: [input], output: picture }, { timeout: patienceMs })
    if (!ran.isDone || ran.output.length === 0) break
    frames.push(`data:image/jpeg;base64,${ran.output.toString('base64')}`)
  }
  return { durationMs: Math.round(lengthS * 1000), frames }
}
