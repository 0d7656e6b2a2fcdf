import type { RenderAudioFormat, RenderContainer } from '../../../bridge/renderPlan'
import { ASPECT_PRESETS } from '../../model/aspects'
import { even } from '../../model/numbers'
import { resolutionLabel } from '../../services/project/sourceFormat'
import { currentAspect } from '../../workspace/inspector/stageSizes'
import { MIN_SPAN_MS } from './rangeBar'

/** How a finished video is to look and sound. The project keeps only what the user chose of it. */
export type ExportSettings = {
  aspectKey: string
  /** Names the shorter side of the picture. */
  resolution: string
  fps: number
  quality: Quality
  excludeAudio: boolean
  audioOnly: boolean
  container: RenderContainer
  audioFormat: RenderAudioFormat
  rangeStartMs: number
  /** 0 means the end of the video. */
  rangeEndMs: number
}

export type Quality = 'low' | 'balanced' | 'high'
type OutputMode = 'full' | 'silent' | 'audio'

export const DEFAULT_EXPORT_SETTINGS: ExportSettings = {
  aspectKey: '16:9',
  resolution: '1080p',
  fps: 30,
  quality: 'balanced',
  excludeAudio: false,
  audioOnly: false,
  container: 'mp4',
  audioFormat: 'm4a',
  rangeStartMs: 0,
  rangeEndMs: 0,
}

export const RESOLUTIONS = [
  { key: '480p', shortSide: 480 },
  { key: '720p', shortSide: 720 },
  { key: '1080p', shortSide: 1080 },
  { key: '1440p', shortSide: 1440 },
  { key: '2160p', shortSide: 2160 },
]

export const FRAME_RATES = [
  { value: 24, label: '24 fps — cinematic' },
  { value: 25, label: '25 fps — PAL' },
  { value: 30, label: '30 fps — standard' },
  { value: 50, label: '50 fps' },
  { value: 60, label: '60 fps — smooth' },
]

export const QUALITIES: { value: Quality; label: string; hint: string }[] = [
  { value: 'low', label: 'Smaller file', hint: 'Fastest to upload, softest picture.' },
  { value: 'balanced', label: 'Balanced', hint: 'What most people want.' },
  { value: 'high', label: 'Best', hint: 'Sharpest picture, biggest file.' },
]

export const OUTPUT_MODES: { value: OutputMode; label: string; icon: string; hint: string }[] = [
  {
    value: 'full',
    label: 'Video',
    icon: 'mdi-movie-open-outline',
    hint: 'Picture and sound, as the timeline plays.',
  },
  {
    value: 'silent',
    label: 'No sound',
    icon: 'mdi-volume-off',
    hint: 'Drops clip audio, voiceover and music.',
  },
  {
    value: 'audio',
    label: 'Audio only',
    icon: 'mdi-waveform',
    hint: 'The soundtrack alone — music, voices and clip audio mixed as they play.',
  },
]

const wrapperHint = 'Same H.264 + AAC inside a different wrapper. MP4 travels best.'

/** A table has to name every format there is; a list could lack one. */
const optionsOf = <Format extends string, Texts>(table: Record<Format, Texts>) =>
  (Object.keys(table) as Format[]).map(value => ({ value, ...table[value] }))

export const CONTAINERS = optionsOf<RenderContainer, { label: string; hint: string }>({
  mp4: { label: 'MP4 — plays everywhere', hint: 'H.264 + AAC — the safe default for every platform.' },
  webm: {
    label: 'WebM — VP9, made for the web',
    hint: 'VP9 + Opus. Smaller at the same quality — encodes noticeably slower.',
  },
  mov: { label: 'MOV — QuickTime', hint: wrapperHint },
  mkv: { label: 'MKV — Matroska', hint: wrapperHint },
})

export const AUDIO_FORMATS = optionsOf<RenderAudioFormat, { label: string }>({
  m4a: { label: 'M4A — AAC, small and universal' },
  mp3: { label: 'MP3 — plays on anything' },
  wav: { label: 'WAV — uncompressed' },
  flac: { label: 'FLAC — lossless, compressed' },
})

/** The stored record; it may lack fields and hold others. */
export type ExportChoices = Readonly<Record<string, unknown>>

/** What was chosen; the rest follows the canvas, also when that changes later. */
export function settingsFor(choices: ExportChoices, canvas?: SourceFormat | null): ExportSettings {
  const chosen = Object.entries(choices).filter(([, value]) => value !== undefined && value !== null)
  const ofCanvas = canvas && {
    aspectKey: currentAspect(canvas),
    resolution: resolutionLabel(canvas.width, canvas.height),
    fps: Math.round(canvas.fps) || DEFAULT_EXPORT_SETTINGS.fps,
  }
  return { ...DEFAULT_EXPORT_SETTINGS, ...ofCanvas, ...Object.fromEntries(chosen) }
}

export const outputModeOf = ({ audioOnly, excludeAudio }: ExportSettings): OutputMode =>
  audioOnly ? 'audio' : excludeAudio ? 'silent' : 'full'

export const settingsOfMode = (mode: OutputMode) => ({
  audioOnly: mode === 'audio',
  excludeAudio: mode === 'silent',
})

/** The file name extension of the output. */
export const extensionOf = ({ audioOnly, audioFormat, container }: ExportSettings): string =>
  audioOnly ? audioFormat : container

export interface FrameSize {
  width: number
  height: number
}

function frameOf(ratio: number, shortSide: number): FrameSize {
  return ratio >= 1
    ? { width: even(shortSide * ratio), height: even(shortSide) }
    : { width: even(shortSide), height: even(shortSide / ratio) }
}

const shortSideOf = (resolution: string) =>
  RESOLUTIONS.find(({ key }) => key === resolution)?.shortSide ?? 1080

/** A frame in the proportions of a preset. */
export function presetFrameSize(aspectKey: string, shortSide: number): FrameSize {
  const preset = ASPECT_PRESETS.find(({ key }) => key === aspectKey) ?? ASPECT_PRESETS[0]
  return frameOf(preset ? preset.width / preset.height : 16 / 9, shortSide)
}

/** The frame as the dialog shows it. */
export const shownFrameSize = (aspectKey: string, resolution: string) =>
  presetFrameSize(aspectKey, shortSideOf(resolution))

const RENDERED_RATIOS: Readonly<Record<string, number>> = {
  '16:9': 16 / 9,
  '9:16': 9 / 16,
  '1:1': 1,
  '4:5': 4 / 5,
  '21:9': 7 / 3, // exact, where the preset is the 2560 × 1080 of wide screens
}

/** The frame that is rendered. A shape without a name has this ratio. */
export function exportOutputSize(
  { aspectKey, resolution }: Pick<ExportSettings, 'aspectKey' | 'resolution'>,
  otherRatio = 16 / 9,
): FrameSize {
  const shortSide = Number(resolution.replace('p', ''))
  return frameOf(RENDERED_RATIOS[aspectKey] ?? otherRatio, shortSide > 0 ? shortSide : 1080)
}

export const sizeText = ({ width, height }: FrameSize) => `${width}×${height}`

// ---- The exported part ----

type Range = Pick<ExportSettings, 'rangeStartMs' | 'rangeEndMs'>

export const isPartial = ({ rangeStartMs, rangeEndMs }: Range, durationMs: number): boolean =>
  rangeStartMs > 0 || (rangeEndMs > 0 && rangeEndMs < durationMs)

/** What a remembered range still holds of a video that is shorter by now; nothing worth a video means all of it. */
export function fittedRange({ rangeStartMs, rangeEndMs }: Range, durationMs: number): Range {
  const toMs = Math.min(rangeEndMs || durationMs, durationMs)
  const isGone = toMs - rangeStartMs < MIN_SPAN_MS
  return isGone ? wholeRange : chosenRange({ fromMs: rangeStartMs, toMs }, durationMs)
}

const wholeRange: Range = { rangeStartMs: 0, rangeEndMs: 0 }

/** The range that the user chose on a video of this length; zeros when it is all of it. */
export function chosenRange({ fromMs, toMs }: { fromMs: number; toMs: number }, durationMs: number): Range {
  const isAll = fromMs <= 0 && durationMs > 0 && toMs >= durationMs
  return isAll ? wholeRange : { rangeStartMs: fromMs, rangeEndMs: toMs }
}

/** "12.3s", "1m 15s selected". */
export function lengthText(range: Range, durationMs: number): string {
  const partial = isPartial(range, durationMs)
  const lengthMs = partial
    ? Math.max(0, (range.rangeEndMs || durationMs) - range.rangeStartMs)
    : Math.max(0, durationMs)
  const seconds = Math.round(lengthMs / 100) / 10
  const whole = Math.round(seconds)
  const text = seconds < 60 ? `${seconds}s` : `${Math.floor(whole / 60)}m ${whole % 60}s`
  return partial ? `${text} selected` : text
}

// ---- Differences from the video that is being edited ----

export interface SourceFormat extends FrameSize {
  fps: number
}

export interface Deviation {
  /** The source's own value, for each field that was changed. */
  was: { aspectKey?: string; resolution?: string; fps?: string }
  /** Two sentences for the whole; null when nothing was changed. */
  note: { original: string; changed: string } | null
}

export function deviationFrom(source: SourceFormat, settings: ExportSettings): Deviation {
  const { width, height, fps } = source
  const aspectKey = currentAspect(source)
  const resolution = resolutionLabel(width, height)
  const was: Deviation['was'] = {
    ...(settings.aspectKey !== aspectKey && { aspectKey }),
    ...(settings.resolution !== resolution && { resolution }),
    ...(Math.round(settings.fps) !== Math.round(fps) && { fps: `${fps} fps` }),
  }
  const changed = [
    was.aspectKey && 'the shape',
    was.resolution && 'the resolution',
    was.fps && 'the frame rate',
  ].filter(Boolean)
  if (changed.length === 0) return { was, note: null }
  const they = changed.length === 1 ? 'it' : 'they'
  return {
    was,
    note: {
      original: `Original video is ${sizeText(source)} · ${fps} fps · ${aspectKey}.`,
      changed: `You've changed ${changed.join(', ')} — ${they} will be re-encoded.`,
    },
  }
}

/** Shapes that the canvas does not have already. */
export function furtherAspects(canvas: Partial<FrameSize> | undefined) {
  const ratio = (canvas?.width || 16) / (canvas?.height || 9)
  return ASPECT_PRESETS.filter(({ width, height }) => Math.abs(width / height - ratio) > 0.01)
}
