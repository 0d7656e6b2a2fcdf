/** Times are on the timeline. */
export interface AudioStripData {
  fromMs: number
  toMs: number
  /** Loudness 0..1 in equal columns. */
  peaks: readonly number[]
  clips?: readonly StripClip[]
  beatMs?: readonly number[]
  cutMs?: readonly number[]
  /** When the frames above were taken. */
  sampleMs?: readonly number[]
}

export interface StripClip {
  label: string
  startMs: number
  endMs: number
}

/**
 * Heights are in canvas pixels.
 */
export const AUDIO_STRIP = {
  font: `-apple-system, "Segoe UI", system-ui, sans-serif`,
  laneHeight: 13,
  rulerHeight: 14,
}

const MOST_LANES = 3
const MOST_MARKED_CUTS = 40
const RULER_STEPS_MS = [500, 1000, 2000, 5000, 10_000, 15_000, 30_000, 60_000, 120_000, 300_000, 600_000]

/** Sorts clips into rows without overlaps, as long as there are rows; the last takes the rest. */
export function packLanes<T extends Pick<StripClip, 'startMs' | 'endMs'>>(
  clips: readonly T[],
  atMost = MOST_LANES,
): T[][] {
  const lanes: { clips: T[]; endMs: number }[] = []
  // Sorting by start lets a row be judged by its latest end alone; toSorted leaves the caller's
  // array as it was.
  for (const clip of clips.toSorted((a, b) => a.startMs - b.startMs)) {
    // Clips that merely touch share a row: 0–1000, 500–1500 and 1000–2000 give two rows, with the
    // first and third together.
    let lane = lanes.find(({ endMs }) => endMs <= clip.startMs)
    if (!lane && lanes.length < atMost) lanes.push((lane = { clips: [], endMs: 0 }))
    lane ??= lanes.at(-1)
    lane?.clips.push(clip)
    // A clip forced into the full last row may end before one already there, so the later end is
    // kept.
    if (lane) lane.endMs = Math.max(lane.endMs, clip.endMs)
  }
  return lanes.map(lane => lane.clips)
}

/**
 * Picks the smallest step whose marks lie at least 72 pixels apart. A span of 10,000 ms on 720
 * pixels gives 1000 ms; spans too long for any listed step get ten minutes.
 */
export function rulerStepMs(spanMs: number, width: number): number {
  return RULER_STEPS_MS.find(step => (step / spanMs) * width >= 72) ?? 600_000
}

/** Draws what is heard over a stretch of the timeline: clips, beats, loudness, cuts and a ruler. */
export function drawAudioStrip(
  context: CanvasRenderingContext2D,
  data: AudioStripData,
  { top, width, height }: { top: number; width: number; height: number },
): void {
  const { fromMs, toMs, peaks, clips = [], beatMs = [], cutMs = [], sampleMs = [] } = data
  // An empty span would make xOf divide by zero.
  if (toMs - fromMs <= 0 || height < 24) return
  const xOf = (ms: number) => (width * (ms - fromMs)) / (toMs - fromMs)
  const isInside = (ms: number) => ms >= fromMs && ms <= toMs
  const fill = (color: string, x: number, y: number, w: number, h: number) => {
    context.fillStyle = color
    context.fillRect(x, y, w, h)
  }
  const write = (
    text: string,
    x: number,
    y: number,
    color: string,
    weight: number,
    baseline: CanvasTextBaseline,
  ) => {
    context.font = `${weight} 9px ${AUDIO_STRIP.font}`
    context.textBaseline = baseline
    context.fillStyle = color
    context.fillText(text, x, y)
  }
  context.textAlign = 'left'
  fill('#0b0b0f', 0, top, width, height)

  const lanes = packLanes(clips)
  const lanesHeight = lanes.length > 0 ? AUDIO_STRIP.laneHeight * lanes.length + 3 : 0
  for (const [i, lane] of lanes.entries()) {
    const y = top + 2 + AUDIO_STRIP.laneHeight * i
    for (const clip of lane) {
      const x = xOf(Math.max(fromMs, clip.startMs))
      const w = xOf(Math.min(toMs, clip.endMs)) - x
      // Also drops clips wholly outside the span, whose width comes out negative after the
      // trimming above.
      if (w < 1) continue
      fill('rgba(20,184,169,0.30)', x, y, w, 11)
      // The label is cut off at the clip's edges; restoring lifts that limit for whatever is drawn
      // next.
      context.save()
      context.beginPath()
      context.rect(x + 2, y, Math.max(0, w - 4), 11)
      context.clip()
      write(clip.label, x + 4, y + 5.5, '#e8fffb', 600, 'middle')
      context.restore()
    }
  }

  const wave = {
    top: top + lanesHeight,
    height: Math.max(16, height - lanesHeight - AUDIO_STRIP.rulerHeight),
  }
  const middle = wave.top + wave.height / 2
  // Beats come before the loudness columns, which therefore cover them where they meet.
  for (const ms of beatMs.filter(isInside)) {
    fill('rgba(255,255,255,0.22)', xOf(ms), wave.top + 0.72 * wave.height, 1, 0.28 * wave.height)
  }
  const columnWidth = width / Math.max(1, peaks.length)
  for (const [i, peak] of peaks.entries()) {
    // Silence still shows as a line two pixels high, and a peak of 1 stops three pixels short of
    // the edges while the wave has its usual height.
    const half = Math.max(1, peak * (wave.height / 2 - 3))
    // With more peaks than pixels the columns overlap instead of becoming too thin to see.
    fill('#14b8a9', i * columnWidth, middle - half, Math.max(1, columnWidth), 2 * half)
  }
  fill('rgba(255,255,255,0.18)', 0, middle, width, 1)

  const cuts = cutMs.filter(isInside)
  for (const ms of cuts) {
    fill('rgba(255,255,255,0.85)', xOf(ms), wave.top, 1, wave.height)
    // With many cuts the scissors would run into each other, so just the lines remain.
    if (cuts.length <= MOST_MARKED_CUTS) {
      write('✂', xOf(ms) + 2, wave.top + 1, 'rgba(255,255,255,0.85)', 500, 'top')
    }
  }
  for (const [i, ms] of sampleMs.entries()) {
    if (!isInside(ms)) continue
    // Counted over the whole list, including samples outside the span, so a number keeps matching
    // its frame.
    const number = String(i + 1)
    fill('rgba(255,214,102,0.9)', xOf(ms), wave.top, 1, wave.height)
    context.font = `600 9px ${AUDIO_STRIP.font}`
    const w = context.measureText(number).width + 6
    // Centres the badge on its line but keeps it within the strip at both ends.
    const x = Math.min(width - w, Math.max(0, xOf(ms) - w / 2))
    const y = wave.top + wave.height - 12
    fill('#ffd666', x, y, w, 11)
    write(number, x + 3, y + 5.5, '#1a1200', 600, 'middle')
  }

  const rulerTop = top + height - AUDIO_STRIP.rulerHeight
  fill('#121218', 0, rulerTop, width, AUDIO_STRIP.rulerHeight)
  const step = rulerStepMs(toMs - fromMs, width)
  // Starts at the first whole step within the span: from 2300 with a step of 1000, the first mark
  // is at 3000.
  for (let ms = Math.ceil(fromMs / step) * step; ms <= toMs; ms += step) {
    const seconds = Math.round(ms / 1000)
    const label = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
    fill('rgba(255,255,255,0.35)', xOf(ms), rulerTop, 1, 4)
    // Near the right edge the label moves left of its usual place, to keep 26 pixels for its text.
    const x = Math.min(xOf(ms) + 3, width - 26)
    write(label, x, rulerTop + AUDIO_STRIP.rulerHeight / 2, 'rgba(255,255,255,0.75)', 500, 'middle')
  }
}
