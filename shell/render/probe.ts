import { execFile } from 'node:child_process'

/** Length in seconds; null when the file has none, or can't be read. */
export async function probeDurationS(ffmpeg: string, file: string): Promise<number | null> {
  const found = /Duration:\s*(\d+):(\d+):(\d+)\.(\d+)/.exec(await describe(ffmpeg, file))
  if (!found) return null
  const [hours = 0, minutes = 0, seconds = 0, hundredths = 0] = found.slice(1).map(Number)
  return hours * 3600 + minutes * 60 + seconds + hundredths / 100
}

/** Whether a file is whole: a truncated one does not know its length, or is too short. */
export async function hasLength(ffmpeg: string, file: string, expectedS: number): Promise<boolean> {
  const lengthS = await probeDurationS(ffmpeg, file)
  return lengthS !== null && Math.abs(lengthS - expectedS) <= 0.35
}

export async function hasAudioStream(ffmpeg: string, file: string): Promise<boolean> {
  return /Stream #\d+:\d+.*: Audio:/i.test(await describe(ffmpeg, file))
}

/** What FFmpeg says about a file; it "fails" for want of an output. */
function describe(ffmpeg: string, file: string): Promise<string> {
  return new Promise(done => {
    execFile(ffmpeg, ['-hide_banner', '-i', file], { windowsHide: true }, (_error, _out, said) => done(said))
  })
}
