/** What FFmpeg says of a medium before it does anything with it. */
export interface MediaFacts {
  /** Null when the file does not tell, as with recordings that a browser made. */
  durationMs: number | null
  hasSound: boolean
  /** Null where there is nothing to see; the cover of a song is nothing. */
  picture: PictureFacts | null
  title: string | null
  artist: string | null
}

export interface PictureFacts {
  codec: string
  /** As it is shown, upright and with square pixels. */
  width: number
  height: number
  fps: number | null
  /** It has transparent parts. */
  alpha?: true
  /** The colour matrix, where it is known and not BT.709. */
  matrix?: 'bt601' | 'bt2020'
  /** How a film of high dynamic range stores its brightness. */
  hdr?: 'pq' | 'hlg'
}

/** Reads the lines in which FFmpeg describes one of its inputs; null when it found nothing to see or hear. */
export function factsIn(log: string, input = 0): MediaFacts | null {
  const told = log.split(/^Input #\d+, /m)[input + 1]?.split(/^(?:Output #|Stream mapping:)/m)[0] ?? ''
  const streams = told.split(/^ *Stream #/m).slice(1)
  const video = streams.find(text => / Video: /.test(text) && !text.includes('(attached pic)'))
  const hasSound = streams.some(text => / Audio: /.test(text))
  if (!video && !hasSound) return null
  return {
    durationMs: timeMs(/Duration: (\S+),/.exec(told)?.[1]),
    hasSound,
    picture: video ? pictureFacts(video) : null,
    title: tag(told, 'title'),
    artist: tag(told, 'artist'),
  }
}

/** Of "00:01:02.50"; null for "N/A". */
export function timeMs(text: string | undefined): number | null {
  const [, hours, minutes, seconds] = /^(\d+):(\d+):([\d.]+)$/.exec(text ?? '') ?? []
  return seconds ? Math.round((Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000) : null
}

const tag = (told: string, name: string): string | null =>
  new RegExp(`^ *${name} *: (.+)$`, 'im').exec(told)?.[1]?.trim() ?? null

/** Colour by the names that FFmpeg has for it. */
const matrices: Readonly<Record<string, PictureFacts['matrix']>> = {
  smpte170m: 'bt601',
  bt470bg: 'bt601',
  bt2020nc: 'bt2020',
}
const ranges: Readonly<Record<string, PictureFacts['hdr']>> = { smpte2084: 'pq', 'arib-std-b67': 'hlg' }

/** `text` is all that is said of a stream, its first line above all. */
function pictureFacts(text: string): PictureFacts {
  const [line = ''] = text.split('\n')
  const [, codec = ''] = / Video: (\w+)/.exec(line) ?? []
  const [, pixels = '', colours = ''] = /, ([a-z]\w*)(?:\(([^)]*)\))?(?=, )/.exec(line) ?? []
  // "bt2020nc/bt2020/smpte2084" stands for matrix, primaries and brightness; one word stands for all three.
  const [space = '', , brightness = space] = (
    /(?:^|, )([a-z][\w-]*(?:\/[\w-]+){2}|bt\w+|smpte\w+)/.exec(colours)?.[1] ?? ''
  ).split('/')
  const [, codedWidth, codedHeight] = /, (\d+)x(\d+)/.exec(line) ?? []
  const [, across = 1, down = 1] = /SAR (\d+):(\d+)/.exec(line)?.map(Number) ?? []
  const size = [Math.round((Number(codedWidth) || 0) * (across / down || 1)), Number(codedHeight) || 0]
  if (/rotation of -?(90|270)\./.test(text)) size.reverse()
  const [width = 0, height = 0] = size
  // Uncompressed films store a fourth byte for each pixel that means nothing.
  const hasAlpha = /^(yuva|ya\d|gbrap|rgba|argb|bgra|abgr)/.test(pixels) && codec !== 'rawvideo'
  const alpha = hasAlpha || /^ *alpha_mode *: 1/im.test(text)
  const [matrix, hdr] = [matrices[space], ranges[brightness]]
  return {
    codec,
    width,
    height,
    fps: Number(/, ([\d.]+) fps/.exec(line)?.[1]) || null,
    ...(alpha && { alpha }),
    ...(matrix && { matrix }),
    ...(hdr && { hdr }),
  }
}
