/*
 * Compares rendering through the shell's plan runner with FFmpeg commands written by hand, and
 * with the same runner on an FFmpeg forced to another thread count. planOf turns a composition
 * into a render plan, jobs made for a temporary folder run it, and compare sets it against the
 * other side. Compositions name their films by grant addresses, and films() maps the same numbers
 * to the generated files. Each comparison removes its folder at the end.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sampleClip, SAMPLE_LAYERS } from '../editor/model/testing/sampleComp'
import type { ClipSketch } from '../editor/model/testing/sampleComp'
import type { EditorComposition, Keyframe } from '../editor/model/types'
import type { OverlayPatch } from '../editor/render/overlayPatch'
import { compileRenderPlan } from '../editor/render/plan/compileRenderPlan'
import type { RenderPlan } from '../bridge/renderPlan'
import { madeFootage } from '../editor/render/testing/runPlan'
import { h264Encoder, videoCodecArgs } from '../shell/render/codecs'
import { ffmpeg, runFfmpeg } from '../shell/render/testing/media'
import { jobsIn } from '../shell/render/testing/plans'
import { compare, type Bench, type Figure } from './bench'

const CLIPS = 6
const CLIP_S = 5
const FILM_S = 12

/**
 * Each film gets its own hue, and the noise gives the encoder detail that changes from frame to
 * frame.
 */
const film = (i: number) =>
  madeFootage(`bench-1080p-${i}.mp4`, [
    ...[
      '-f',
      'lavfi',
      '-i',
      `testsrc2=s=1920x1080:r=30:d=${FILM_S}`,
      '-vf',
      `hue=h=${i * 50},noise=alls=6:allf=t`,
    ],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-b:v', '12M', '-pix_fmt', 'yuv420p'],
  ])
/** The address under which the shell is given a film. */
const grant = (i: number) => `tovu-local://${i}`
/**
 * Its 900 by 160 pixels are stated again in planOf and must agree.
 */
const picture = () =>
  madeFootage('bench-title.png', [
    '-f',
    'lavfi',
    '-i',
    'color=white@0.9:s=900x160,format=rgba',
    '-frames:v',
    '1',
  ])

function titledFilm(): EditorComposition {
  // Six clips of 5 seconds make 30. Each starts 1 second into a 12-second film, which leaves
  // material on both sides for the cross-fade between M2 and M3. The title covers seconds 3 to 8.
  const clips: ClipSketch[] = Array.from({ length: CLIPS }, (_, i) => ({
    id: `M${i}`,
    startMs: i * CLIP_S * 1000,
    durationMs: CLIP_S * 1000,
    inMs: 1000,
    srcUrl: grant(i),
    srcDurationMs: FILM_S * 1000,
    ...(i === 2 && { transitionAfter: { type: 'fade', durationMs: 1000 } }),
  }))
  return {
    width: 1920,
    height: 1080,
    fps: 30,
    extraAspects: [],
    snapMode: false,
    cloudSync: false,
    tracks: [...SAMPLE_LAYERS],
    clips: [...clips, { id: 'T', startMs: 3000, durationMs: 5000 }].map(sampleClip),
  }
}

/** The same picture as an editor of command lines would make it. */
function titledByHand(): string[] {
  const inputs = Array.from({ length: CLIPS }, (_, i) => {
    // The fade of 1 second is centred on the cut, so clip 2 runs half a second longer and clip 3
    // starts half a second earlier: 5.5 + 5.5 - 1 = 10 seconds, as long as two plain clips.
    const length = CLIP_S + (i === 2 || i === 3 ? 0.5 : 0)
    return ['-ss', i === 3 ? '0.5' : '1', '-t', String(length), '-i', film(i)]
  })
  // Inputs 0 to 5 are the films, 6 is the title picture. The fade starts at 4.5, when 1 second of
  // the 5.5 is left. The position 510:800 is what planOf works out for 1920 by 1080.
  const graph =
    `[0:v][1:v]concat=n=2[a];[2:v][3:v]xfade=duration=1:offset=4.5,settb=AVTB[b];` +
    `[a][b][4:v][5:v]concat=n=4[c];[c][6:v]overlay=510:800:enable='between(t,3,8)'[v]`
  return [...inputs.flat(), '-i', picture(), '-filter_complex', graph, '-map', '[v]']
}

const grade = {
  exposure: 0.1,
  contrast: 0.2,
  saturation: 0.2,
  temperature: 0.1,
  tint: 0,
  highlights: -0.2,
  shadows: 0.2,
}

/** One clip with a grade, and a small picture that moves over it. */
function gradedFilm(): EditorComposition {
  const clip = { startMs: 0, durationMs: CLIP_S * 1000, srcUrl: grant(0), srcDurationMs: FILM_S * 1000 }
  const keyframes: Keyframe[] = [
    { atMs: 0, xPct: 20, yPct: 20, easing: 'linear' },
    { atMs: 4000, xPct: 80, yPct: 70, easing: 'linear' },
  ]
  const small = {
    ...clip,
    id: 'V',
    srcUrl: grant(1),
    transform: { xPct: 20, yPct: 20, scale: 0.3 },
    keyframes,
  }
  return { ...titledFilm(), clips: [{ ...clip, id: 'M', color: grade }, small].map(sampleClip) }
}

/** An FFmpeg whose graphs have so many threads, whatever it is told; 0 for all cores. */
function ffmpegWithThreads(folder: string, threads: number): string {
  const program = join(folder, 'ffmpeg-with-threads')
  // The loop takes each word from the front and puts it at the back, so the order stays, but the
  // word after -filter_complex_threads is exchanged. The option is also put in front, for calls
  // that do not give it. With 2 threads, "-i a -filter_complex_threads 8 b" becomes
  // "-filter_complex_threads 2 -i a -filter_complex_threads 2 b".
  const script = `#!/bin/sh
for word; do
  shift
  [ "$before" = -filter_complex_threads ] && word=${threads}
  set -- "$@" "$word"
  before=$word
done
exec '${ffmpeg}' -filter_complex_threads ${threads} "$@"
`
  // The mode makes the script executable, so that it can be started in place of FFmpeg.
  writeFileSync(program, script, { mode: 0o755 })
  return program
}

const CUTS = 40
const CUT_S = 0.5
/**
 * Runs from 1 to 8 seconds, so a cut ends at 8.5 at the latest, inside the 12-second films.
 */
const startS = (i: number) => 1 + (i % 15) * CUT_S

/** Every fifth cut has a transition, every fourth clip a title. */
function livelyFilm(): EditorComposition {
  const clips: ClipSketch[] = Array.from({ length: CUTS }, (_, i) => ({
    id: `M${i}`,
    startMs: i * CUT_S * 1000,
    durationMs: CUT_S * 1000,
    inMs: startS(i) * 1000,
    srcUrl: grant(i % CLIPS),
    srcDurationMs: FILM_S * 1000,
    ...(i % 5 === 0 && { transitionAfter: { type: 'fade', durationMs: 200 } }),
  }))
  // The second i counts anew after the filter: T1 lies over M4, at 2,000 ms.
  const titles = clips
    .filter((_, i) => i % 4 === 0)
    .map(({ startMs }, i) => ({ id: `T${i}`, startMs, durationMs: CUT_S * 1000 }))
  return {
    width: 1280,
    height: 720,
    fps: 30,
    extraAspects: [],
    snapMode: false,
    cloudSync: false,
    tracks: [...SAMPLE_LAYERS],
    clips: [...clips, ...titles].map(sampleClip),
  }
}

function joinByHand(folder: string): string[] {
  // Piece 3 is film 3 from 2.5 to 3 seconds. The concat demuxer would refuse absolute paths
  // without "-safe 0".
  const pieces = Array.from(
    { length: CUTS },
    (_, i) => `file '${film(i % CLIPS)}'\ninpoint ${startS(i)}\noutpoint ${startS(i) + CUT_S}`,
  )
  const list = join(folder, 'pieces.txt')
  writeFileSync(list, pieces.join('\n'))
  return ['-f', 'concat', '-safe', '0', '-i', list, '-s', '1280x720', '-an']
}

export function planOf(composition: EditorComposition, excludeAudio = true): RenderPlan {
  const { width, height, clips } = composition
  const data = readFileSync(picture(), 'base64')
  // At 1920 by 1080 this gives x 510 and y 800, at 1280 by 720 x 190 and y 440.
  const place = { x: (width - 900) / 2, y: height - 280, w: 900, h: 160, dx: 0, dy: 0 }
  const textOverlays = clips
    .filter(({ sourceType }) => sourceType === 'text')
    .map(({ id, startMs, durationMs }): OverlayPatch => ({
      clipId: id,
      startMs,
      endMs: startMs + durationMs,
      data,
      ...place,
    }))
  // The machine is given as fixed numbers, so the plan does not follow the computer that runs the
  // benchmark.
  const { plan, reasons } = compileRenderPlan(composition, {
    textOverlays,
    excludeAudio,
    machine: { memoryMiB: 8192, vcpus: 8 },
    sourceDims: Object.fromEntries(clips.map(({ id }) => [id, { w: 1920, h: 1080 }])),
  })
  if (!plan) throw new Error(reasons.join('; '))
  return plan
}

interface Film {
  name: string
  composition: EditorComposition
  byHand: (folder: string) => string[]
  byHandName: string
  budget: number
}

/**
 * The keys are the numbers that grant puts into its addresses.
 */
const films = () => Object.fromEntries(Array.from({ length: CLIPS }, (_, i) => [String(i), film(i)]))

/** From the plan to the finished file, beside a command that ends in the same way. */
async function renderFilm({ name, composition, byHand, byHandName, budget }: Film): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  try {
    const plan = planOf(composition)
    const jobs = jobsIn(folder, films())
    const codec = videoCodecArgs('mp4', plan.videoBitrate, await h264Encoder(ffmpeg))
    // Put together before compare starts, so that making the films and the list of pieces is not
    // timed. The bit rate is the plan's own.
    const command = [...byHand(folder), ...codec, join(folder, 'by-hand.mp4')]
    return await compare({
      name,
      // Each run gets a copy, so nothing that a run changes in the plan reaches the next.
      ours: () => jobs.runLocalRenderPlan(structuredClone(plan)),
      byHand: () => runFfmpeg(...command),
      byHandName,
      budget,
    })
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Whether the graphs of such a film have as many threads as are good for it. */
async function graphThreads(
  name: string,
  composition: EditorComposition,
  otherThreads: number,
  othersName: string,
): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  try {
    const plan = planOf(composition)
    // Gives back a function, as compare starts the work itself. The two sides differ only in the
    // program.
    const render = (program: string) => () =>
      jobsIn(folder, films(), program).runLocalRenderPlan(structuredClone(plan))
    return await compare({
      name,
      ours: render(ffmpeg),
      byHand: render(ffmpegWithThreads(folder, otherThreads)),
      byHandName: `the same with threads for ${othersName} in each graph`,
      budget: 1.02,
    })
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export const benches: Bench[] = [
  {
    name: 'render',
    // Awaited one after another, so that no two comparisons compete for the processor.
    run: async () => [
      await renderFilm({
        name: '30 s of 1080p, title and cross-fade',
        composition: titledFilm(),
        byHand: titledByHand,
        byHandName: 'one FFmpeg command by hand',
        budget: 0.8,
      }),
      await renderFilm({
        name: `${CUTS} cuts, ${CUTS / 5} transitions, ${CUTS / 4} titles`,
        composition: livelyFilm(),
        byHand: joinByHand,
        byHandName: 'a plain join of the pieces',
        budget: 1.25,
      }),
      await graphThreads('graphs of one part', gradedFilm(), 2, 'two cores'),
      await graphThreads('graphs of parts side by side', livelyFilm(), 0, 'all cores'),
    ],
  },
]
