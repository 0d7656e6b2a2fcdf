/**
 * The one document with which the page hands a whole render to the shell.
 *
 * Times are milliseconds, unless the name ends in a capital S (seconds); bitrates are bits per second.
 * The plan carries no command line: the shell builds every argument itself and takes from here only
 * numbers, references to sources, filter graphs and labels.
 */
export interface RenderPlan {
  version: 2
  /**
   * The page's name for this render: "r", then small letters and digits. A render with a name waits until those before
   * it have ended; one without is refused while another runs.
   */
  id?: string
  /** The size and rate that every chunk graph delivers. */
  width: number
  height: number
  fps: number
  videoBitrate: number
  /** 192,000 when absent. */
  audioBitrate?: number
  /** Length of the output. */
  durationMs: number
  /** Base name of the output files. */
  outputName: string
  sources: RenderSource[]
  /** The whole output's sound, in one step. */
  audio?: RenderAudioGraph | null
  /** The picture in output order; the chunks abut on whole frames. */
  chunks: RenderChunk[]
  /** "mp4" when absent. */
  container?: RenderContainer
  /** The sound becomes the output; `chunks` may be empty. */
  audioOnly?: boolean
  /** Format of an audio-only output; "m4a" when absent. */
  audioFormat?: RenderAudioFormat
  /** Colour tables that graphs name as `{{lut:<id>}}`. */
  luts?: RenderLut[]
  /** Further versions, cropped from the finished output. */
  extraAspects?: RenderAspect[]
}

export type RenderContainer = 'mp4' | 'mov' | 'mkv' | 'webm'
export type RenderAudioFormat = 'm4a' | 'mp3' | 'wav' | 'flac'

export type RenderSource = RenderUrlSource | RenderPictureSource

interface RenderUrlSource {
  /** `tovu-local://<grant id>`, or an http(s) address. */
  url: string
  /** Sent with every request for this source; kept in memory only, never written to disk. */
  headers?: Record<string, string>
  /** For file names and messages. */
  label: string
  data?: undefined
}

interface RenderPictureSource {
  /** A PNG file as plain base64: no line breaks, no data-URL prefix. */
  data: string
  label: string
  url?: undefined
}

/** Input n of a step is FFmpeg input n of its graph. */
export interface RenderInput {
  /** Index into the plan's sources. */
  source: number
  seekS?: number
  durS?: number
  /** A still picture, repeated at the plan's rate; `seekS` and `decoder` don't apply. */
  loopImage?: boolean
  /** The one that reads transparency; the shell takes its neighbour for films of the older kind. */
  decoder?: 'libvpx-vp9'
  /** A picture that moves: it is repeated as often as its file says, which mostly is for ever. */
  animated?: boolean
}

export interface RenderAudioGraph {
  /** At most 1,000: the whole timeline's sound is one graph. */
  inputs: RenderInput[]
  filterComplex: string
  /** Label of the final pad, with its brackets: "[aout]". */
  out: string
}

export interface RenderChunk {
  /** Where the chunk starts on the output's timeline. */
  offsetMs: number
  durationMs: number
  /** How many frames the graph yields, exactly. */
  frames: number
  /** At most 64. */
  inputs: RenderInput[]
  filterComplex: string
  /** Label of the final pad, with its brackets: "[vout]". */
  out: string
}

export interface RenderLut {
  /** 1 to 40 letters, digits or "-". */
  id: string
  /** The text of a one-dimensional ".cube" table. */
  cube: string
}

export interface RenderAspect {
  key: '16:9' | '9:16' | '1:1' | '4:5' | '21:9'
  width: number
  height: number
}

/**
 * Every filter that a graph may use. None of them reads or writes a file, but for `lut1d` with one of the
 * plan's own tables. The shell refuses any other, so a new filter in a graph is added here first.
 */
export const RENDER_FILTERS: readonly string[] = [
  ...['color', 'fps', 'trim', 'tpad', 'loop', 'reverse', 'setpts', 'settb', 'setsar', 'format', 'null'],
  'setparams',
  ...['scale', 'pad', 'crop', 'rotate', 'perspective', 'displace', 'concat', 'xfade', 'split', 'overlay'],
  ...['blend', 'alphaextract', 'alphamerge', 'premultiply', 'unpremultiply', 'geq', 'eq', 'negate'],
  ...['lut1d', 'lutrgb', 'colorchannelmixer', 'noise', 'gblur', 'convolution', 'rgbashift', 'drawbox'],
  ...[
    'anullsrc',
    'atrim',
    'areverse',
    'asetpts',
    'asetnsamples',
    'aformat',
    'aresample',
    'atempo',
    'asetrate',
    'asplit',
    'asendcmd',
  ],
  ...[
    'pan',
    'volume',
    'aeval',
    'adelay',
    'apad',
    'acrossfade',
    'amix',
    'equalizer',
    'highpass',
    'lowpass',
    'alimiter',
  ],
]
