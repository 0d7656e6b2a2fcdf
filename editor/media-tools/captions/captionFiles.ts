/*
 * Turns caption segments into the text of a subtitle file or a plain transcript. `writeCaptions`
 * picks the writer by its format key; the timed writers make one block of each segment, with
 * `captionTimestamp` for its times and `cueText` for its words, and put an empty line between
 * blocks. Segments are written in the order given, and each file ends with a line break.
 */
import type { CaptionSegment } from '../../model/store/captionSegments'

export interface CaptionFormat {
  key: string
  label: string
  ext: string
  hint: string
}

export const CAPTION_FORMATS: readonly CaptionFormat[] = [
  { key: 'srt', label: 'SRT', ext: 'srt', hint: 'SubRip — YouTube, Premiere, most players' },
  { key: 'vtt', label: 'WebVTT', ext: 'vtt', hint: 'Web video, HTML5 <track>, YouTube' },
  { key: 'sbv', label: 'SBV', ext: 'sbv', hint: 'YouTube native caption format' },
  { key: 'txt', label: 'Plain text', ext: 'txt', hint: 'Transcript only, no timings' },
]

type Segments = readonly Pick<CaptionSegment, 'startMs' | 'endMs' | 'text'>[]

/** In the timed formats an empty line ends the caption, so none is left inside one. */
const cueText = (text: string) => text.trim().replace(/\n\s*\n/g, '\n')

/** Fractions of a millisecond are dropped. */
export function captionTimestamp(ms: number, separator: string, hourDigits = 2): string {
  const t = Math.max(0, ms)
  // The width is a minimum, so 100 hours keep their three digits.
  const digits = (value: number, width: number) => String(Math.floor(value)).padStart(width, '0')
  // For 3_723_004 ms the hours floor to 1; the 123_004 ms left give 2 minutes, the 3_004 after
  // that 3 seconds, and the last 4 are padded to 004.
  const clock = [
    digits(t / 3_600_000, hourDigits),
    digits((t % 3_600_000) / 60_000, 2),
    digits((t % 60_000) / 1000, 2),
  ]
  return `${clock.join(':')}${separator}${digits(t % 1000, 3)}`
}

export function writeSrt(segments: Segments): string {
  const blocks = segments.map(({ startMs, endMs, text }, index) => {
    const times = `${captionTimestamp(startMs, ',')} --> ${captionTimestamp(endMs, ',')}`
    return `${index + 1}\n${times}\n${cueText(text)}`
  })
  return `${blocks.join('\n\n')}\n`
}

export function writeWebVtt(segments: Segments): string {
  const blocks = segments.map(
    ({ startMs, endMs, text }) =>
      `${captionTimestamp(startMs, '.')} --> ${captionTimestamp(endMs, '.')}\n${cueText(text)}`,
  )
  return `WEBVTT\n\n${blocks.join('\n\n')}\n`
}

/**
 * Times have an hour of one digit and a comma between them, as in `0:00:01.500,1:02:03.004`.
 */
export function writeSbv(segments: Segments): string {
  const blocks = segments.map(
    ({ startMs, endMs, text }) =>
      `${captionTimestamp(startMs, '.', 1)},${captionTimestamp(endMs, '.', 1)}\n${cueText(text)}`,
  )
  return `${blocks.join('\n\n')}\n`
}

export function writePlainTranscript(segments: Segments): string {
  // Without timings an empty line ends nothing, so those inside a text are kept.
  return `${segments.map(({ text }) => text.trim()).join('\n')}\n`
}

/** An unknown format is written as SRT. */
export function writeCaptions(formatKey: string, segments: Segments): string {
  const writers: Record<string, (segments: Segments) => string> = {
    vtt: writeWebVtt,
    sbv: writeSbv,
    txt: writePlainTranscript,
  }
  // A plain lookup would also find inherited names such as `constructor`, and call them as
  // writers.
  const write = Object.hasOwn(writers, formatKey) ? writers[formatKey] : undefined
  return (write ?? writeSrt)(segments)
}
