/*
 * Checks a render plan that arrives as an unknown value, and throws at the first thing that does
 * not fit. The numbers of the picture come first, because the limit on a chunk's frames depends on
 * the rounded `fps`. The sources follow, as their count bounds the indexes that chunk and sound
 * inputs may use. The answer is a new object at its top level; the plan handed in is not changed.
 */
import type { RenderAspect, RenderContainer, RenderInput, RenderPlan } from '../../bridge/renderPlan'
import { isRecord } from '../calls'
import { AUDIO_CODECS } from './codecs'
import { safeGraph, safeLabel } from './graphText'

const ALLOWED_DECODERS: ReadonlySet<unknown> = new Set(['libvpx-vp9'])

/**
 * A record rather than a list, so that the compiler demands an entry for each container of the
 * type.
 */
const containers: Readonly<Record<RenderContainer, true>> = { mp4: true, mov: true, mkv: true, webm: true }

const mostChunkInputs = 64
/** The sound is mixed in one step, however many clips it has. */
const mostAudioInputs = 1000
const aspectKeys: readonly unknown[] = ['16:9', '9:16', '1:1', '4:5', '21:9'] satisfies RenderAspect['key'][]

/** The value as a number, or an error that names the field and what it held. */
function inRange(value: unknown, least: number, most: number, name: string): number {
  // `Number` makes 0 of null and of blank text, which would pass wherever 0 is allowed, such as a
  // seek time. Both become NaN here and are refused.
  const number = typeof value === 'string' && value.trim() === '' ? NaN : Number(value ?? NaN)
  if (Number.isFinite(number) && number >= least && number <= most) return number
  throw new RangeError(`${name} out of range: ${String(value)}`)
}

type Fields = Readonly<Record<string, unknown>>

/**
 * The range is checked before rounding: a width of 7680.4 is refused, not rounded down to 7680. As
 * the limits are whole, rounding cannot leave the range.
 */
const wholeInRange = (fields: Fields, name: string, least: number, most: number): number =>
  Math.round(inRange(fields[name], least, most, name))

/** What every render has to say of its picture. */
export const pictureNumbers = (fields: Fields) => ({
  width: wholeInRange(fields, 'width', 16, 7680),
  height: wholeInRange(fields, 'height', 16, 4320),
  fps: wholeInRange(fields, 'fps', 1, 240),
  videoBitrate: wholeInRange(fields, 'videoBitrate', 100_000, 200_000_000),
})

export const soundBitrate = (value: unknown): number =>
  Math.round(inRange(value, 32_000, 512_000, 'audioBitrate'))

/** Answers the plan with its numbers made whole and its defaults filled in, or throws. */
export function validatePlan(raw: unknown): RenderPlan {
  // The version is compared strictly, so the text '2' is refused.
  if (!isRecord(raw) || raw.version !== 2) throw new Error('not a v2 render plan')
  const numbers = {
    ...pictureNumbers(raw),
    audioBitrate: soundBitrate(raw.audioBitrate ?? 192_000),
    durationMs: wholeInRange(raw, 'durationMs', 1, 12 * 3_600_000),
  }

  // From here on the plan has the type it claims wherever a check has passed.
  const plan = { ...raw, ...numbers } as unknown as RenderPlan
  const { id, sources, chunks, audio } = plan
  if (id !== undefined && !/^r[\da-z]{1,40}$/.test(String(id)))
    throw new Error(`not the id of a render: ${id}`)
  if (!Array.isArray(sources) || sources.length < 1 || sources.length > 512)
    throw new Error('sources missing, or too many')
  checkSources(sources)

  const container = plan.container ?? 'mp4'
  const audioFormat = plan.audioFormat ?? 'm4a'
  // Asks for own keys, so that an inherited name such as 'toString' does not count as a container.
  if (!Object.hasOwn(containers, container)) throw new Error('unknown container')
  if (!Object.hasOwn(AUDIO_CODECS, audioFormat)) throw new Error('unknown audio format')
  if (plan.audioOnly && !audio) throw new Error('an audio-only plan with no audio graph')
  // An audio-only plan still needs the list, though it may be empty.
  if (!Array.isArray(chunks) || chunks.length > 4000) throw new Error('chunks missing, or too many')
  if (!plan.audioOnly && chunks.length === 0) throw new Error('chunks missing')

  for (const chunk of chunks) {
    // At most a day of frames: 2,160,000 at 25 fps.
    inRange(chunk.frames, 1, 86_400 * plan.fps, 'chunk frames')
    checkInputs(chunk.inputs, sources.length, 'chunk', mostChunkInputs)
    safeGraph(chunk.filterComplex)
    safeLabel(chunk.out, 'chunk out')
  }
  if (audio) {
    checkInputs(audio.inputs, sources.length, 'audio', mostAudioInputs)
    safeGraph(audio.filterComplex)
    safeLabel(audio.out, 'audio out')
  }
  for (const aspect of plan.extraAspects ?? []) checkAspect(aspect)
  return { ...plan, container, audioFormat }
}

function checkSources(sources: unknown[]) {
  // Counted over all sources together. Four base64 characters carry three bytes, so the limit of
  // 768,000,000 characters is about 576 MB of pictures.
  let pictureCharacters = 0
  for (const source of sources) {
    // Anything but a record is read as an empty one and ends in the error about neither url nor
    // data.
    const { data, url } = isRecord(source) ? source : {}
    // Empty data counts as none, and the url must then serve. With data present the url is not
    // looked at.
    if (data) {
      if (typeof data !== 'string' || !/^[A-Za-z\d+/=]+$/.test(data))
        throw new Error('image source is not base64')
      pictureCharacters += data.length
    } else if (typeof url !== 'string' || url === '') throw new Error('source has neither url nor data')
  }
  if (pictureCharacters > 768_000_000) throw new Error('image sources are absurdly large')
}

/**
 * `sources` is the number of sources, so with one source 0 is the highest index. An empty list of
 * inputs passes.
 */
function checkInputs(inputs: RenderInput[], sources: number, step: string, most: number) {
  if (!Array.isArray(inputs) || inputs.length > most) throw new Error(`${step} has too many inputs`)
  for (const { source, seekS, durS, decoder } of inputs) {
    inRange(source, 0, sources - 1, 'input source')
    // Left out is fine, but null is not: it fails the range check.
    if (seekS !== undefined) inRange(seekS, 0, 86_400, 'seekS')
    if (durS !== undefined) inRange(durS, 0, 86_400, 'durS')
    if (decoder !== undefined && !ALLOWED_DECODERS.has(decoder))
      throw new Error(`unknown decoder ${String(decoder)}`)
  }
}

/** The key becomes part of a file name and the size part of a filter. */
function checkAspect({ key, width, height }: RenderAspect) {
  if (!aspectKeys.includes(key)) throw new Error(`unknown aspect: ${String(key)}`)
  inRange(width, 0, 7680, 'aspect width')
  // The height may reach 7680 here, more than the 4320 of the main picture.
  inRange(height, 0, 7680, 'aspect height')
}
