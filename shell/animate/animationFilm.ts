import { once } from 'node:events'
import { startFilming } from '../../media/startFfmpeg'
import { colours } from '../render/codecs'

/** Takes the pictures of an animation and makes its footage of them. */
interface AnimationFilm {
  /** Settles when there is room for the next one. */
  add(png: Buffer): Promise<void>
  finish(): Promise<void>
  stop(): void
}

/** The encoder takes a second or two to begin; drawing goes on meanwhile. */
const MOST_WAITING_BYTES = 32 * 2 ** 20

export interface Footage {
  width: number
  height: number
  fps: number
  alpha: boolean
  path: string
}

export function startAnimationFilm(
  ffmpeg: string,
  { width, height, fps, alpha, path }: Footage,
): AnimationFilm {
  const filters = alpha ? spreadColours(width, height) : toVideoColours
  const child = startFilming(ffmpeg, fps, [
    ...['-vf', filters, ...colours],
    ...codecArgs(alpha),
    '-r',
    String(fps),
    '-an',
    '-y',
    path,
  ])
  let said = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => (said = (said + text).slice(-4000)))
  const ended = new Promise<number>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', code => resolve(code ?? -1))
  })
  ended.catch(() => {}) // whoever adds the next picture or finishes hears of it
  child.stdin.on('error', () => {}) // a closed pipe shows when the next picture is added

  return {
    async add(png) {
      if (!child.stdin.writable) {
        await ended
        throw new Error(`the encoder stopped: ${said.trim() || 'unknown error'}`)
      }
      child.stdin.write(png)
      if (child.stdin.writableLength > MOST_WAITING_BYTES)
        await Promise.race([once(child.stdin, 'drain'), ended])
    },
    async finish() {
      child.stdin.end()
      const code = await ended
      if (code !== 0) throw new Error(`the encoder failed (${code}): ${said.trim().split('\n').at(-1)}`)
    },
    stop: () => void child.kill('SIGKILL'),
  }
}

const toVideoColours = 'scale=out_color_matrix=bt709:out_range=tv'

/**
 * What is transparent is black in a picture, and would darken every edge as soon as the footage is made smaller. So
 * the colours of what is drawn are spread around it, under the same transparency. A small copy is enough for that.
 */
function spreadColours(width: number, height: number): string {
  const spreading = [
    'scale=iw/8:ih/8:flags=area,format=gbrap16',
    'gblur=sigma=1:planes=15',
    // Mixed with black as they are, the colours are weighed by their transparency. FFmpeg 8.1 would do that once more,
    // unless a filter that weighs none of their planes tells it so.
    'premultiply=inplace=1:planes=0,unpremultiply=inplace=1',
    `scale=${width}:${height}:flags=bilinear,format=gbrp`,
  ]
  return [
    'format=rgba,split[drawn][clear]',
    '[drawn]lutrgb=a=val*24,split[solid][copy]', // also the faintest shadow keeps its own colour
    `[copy]${spreading.join()}[around]`,
    '[around][solid]overlay=format=gbrp[filled]',
    '[clear]alphaextract[alpha]',
    `[filled][alpha]alphamerge,${toVideoColours}`,
  ].join(';')
}

function codecArgs(alpha: boolean): string[] {
  if (!alpha)
    return [
      '-c:v',
      'libx264',
      '-pix_fmt',
      'yuv420p',
      '-preset',
      'veryfast',
      '-crf',
      '18',
      '-movflags',
      '+faststart',
    ]
  return [
    ...['-c:v', 'libvpx-vp9', '-pix_fmt', 'yuva420p', '-auto-alt-ref', '0', '-b:v', '0', '-crf', '24'],
    ...['-deadline', 'good', '-cpu-used', '4', '-row-mt', '1', '-threads', '2'],
    ...['-lag-in-frames', '0'], // else it begins when the last picture has come
  ]
}
