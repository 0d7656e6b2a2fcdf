/*
 * Makes test footage with FFmpeg on first request and returns the kept file from then on. The file
 * name is the whole recipe: `sourceOf` reads subject, length and extension from it and turns them
 * into FFmpeg arguments.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join, resolve } from 'node:path'

const folder = resolve(import.meta.dirname, '../dist/test-media')

/**
 * Footage by its name, made once and kept: `red-2s.mp4` is two red seconds with a tone, `timer-10s.mp4` counts
 * its frames, `drums-12s.mp3` beats twice a second, `photo.png` and `tone-3s.mp3` are what they say.
 */
export function testMedia(name: string): string {
  const path = join(folder, name)
  if (existsSync(path)) return path
  mkdirSync(folder, { recursive: true })
  // The process id keeps parallel runs apart, and the rename puts only a finished file under the
  // final name. The name comes last so that FFmpeg still sees the extension and picks the format
  // by it.
  const unfinished = join(folder, `unfinished-${process.pid}-${name}`)
  const run = spawnSync('ffmpeg', ['-v', 'error', '-y', ...sourceOf(name), unfinished], { encoding: 'utf8' })
  if (run.status !== 0) throw new Error(`No footage "${name}": ${run.stderr}`)
  renameSync(unfinished, path)
  return path
}

function sourceOf(name: string): string[] {
  const [, subject = '', seconds = '2', kind = ''] = /^([a-z]+)(?:-(\d+)s)?\.(\w+)$/.exec(name) ?? []
  // A 180 Hz burst that fades out over the first 0.06 s of each half second: at t = 0.53 its
  // volume is 1 - 0.03 / 0.06 = 0.5, and from 0.56 to 1 there is silence.
  const beat = `aevalsrc='if(lt(mod(t,0.5),0.06),sin(2*PI*180*t)*(1-mod(t,0.5)/0.06),0)':d=${seconds}`
  if (subject === 'drums') return ['-f', 'lavfi', '-i', beat]
  const tone = ['-f', 'lavfi', '-i', `sine=frequency=440:duration=${seconds}`]
  if (kind === 'mp3' || kind === 'wav') return tone
  // A subject without a case of its own goes to FFmpeg as a colour, so it has to be a colour name
  // FFmpeg knows.
  const picture =
    subject === 'timer' || subject === 'photo'
      ? `testsrc2=size=1280x720:rate=30:duration=${seconds}`
      : `color=${subject}:size=1280x720:rate=30:duration=${seconds}`
  if (kind === 'png' || kind === 'jpg') return ['-f', 'lavfi', '-i', picture, '-frames:v', '1']
  const encoding = [
    '-c:v',
    'libx264',
    '-preset',
    'ultrafast',
    '-pix_fmt',
    'yuv420p',
    '-g',
    '30',
    '-c:a',
    'aac',
  ]
  return ['-f', 'lavfi', '-i', picture, ...tone, ...encoding, '-shortest']
}
