/*
 * Measures the export twice: its speed against a single FFmpeg command, and the peak memory of the
 * rendering process for an hour of film. The first part makes six films, cuts them together
 * through the render plan and does the same by hand. The second bundles a small program, runs it
 * in a process of its own and reads the peak from its output. The two run one after the other in
 * one temporary folder, so they don't compete for the processor.
 */
import { execFile, execFileSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { RenderPlan } from '../bridge/renderPlan'
import { sampleClip, SAMPLE_LAYERS } from '../editor/model/testing/sampleComp'
import type { EditorComposition } from '../editor/model/types'
import { h264Encoder, videoCodecArgs } from '../shell/render/codecs'
import { ffmpeg, runFfmpeg } from '../shell/render/testing/media'
import { jobsIn, planOf as plainPlan } from '../shell/render/testing/plans'
import { bundle } from '../shell/testing/bundle'
import { compare, type Bench, type Figure } from './bench'
import { planOf } from './render'

const fps = 25
const clipS = 6
const names = ['a', 'b', 'c', 'd', 'e', 'f']

/**
 * The number is the film's index and sets its colour and tone, so film 3 has its hue turned by 150
 * degrees and sounds at 500 Hz. The noise keeps the picture from compressing too easily. Each film
 * is 7 s long, one more than its clip uses.
 */
async function makeFilm(path: string, number: number): Promise<void> {
  await runFfmpeg(
    ...['-f', 'lavfi', '-i', `testsrc2=s=1920x1080:r=${fps},hue=h=${number * 50},noise=alls=6:allf=t`],
    ...['-f', 'lavfi', '-i', `sine=f=${200 + number * 100}`, '-t', String(clipS + 1)],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-b:v', '12M', '-pix_fmt', 'yuv420p', '-c:a', 'aac', path],
  )
}

/**
 * Six clips lie end to end, so M2 starts at 12,000 ms and shows the film c, and the whole lasts 36
 * s.
 */
const cutFilm = (): EditorComposition => ({
  width: 1920,
  height: 1080,
  fps,
  extraAspects: [],
  snapMode: false,
  cloudSync: false,
  tracks: [...SAMPLE_LAYERS],
  clips: names
    .map((name, i) => ({
      id: `M${i}`,
      startMs: i * clipS * 1000,
      durationMs: clipS * 1000,
      srcUrl: `tovu-local://${name}`,
      srcDurationMs: (clipS + 1) * 1000,
    }))
    .map(sampleClip),
})

/** A whole export, from the plan to the finished file, beside one command that does the same. */
async function wholeExport(folder: string): Promise<Figure> {
  // The keys have to match the names in the srcUrl of the clips, since this table is what leads
  // from a name to its file.
  const films = Object.fromEntries(names.map(name => [name, join(folder, `${name}.mp4`)]))
  await Promise.all(Object.values(films).map(makeFilm))
  const plan = planOf(cutFilm(), false)
  const encoder = await h264Encoder(ffmpeg)
  // It takes the encoder and the bitrate of the plan, so that the comparison shows the cost of the
  // pipeline and not of other settings. The filter joins the pairs [0:v][0:a] to [5:v][5:a], and
  // its n=6 must equal the number of names.
  const byHand = [
    ...names.flatMap(name => ['-t', String(clipS), '-i', films[name] ?? '']),
    ...['-filter_complex', `${names.map((_, i) => `[${i}:v][${i}:a]`).join('')}concat=n=6:v=1:a=1[v][a]`],
    ...['-map', '[v]', '-map', '[a]', ...videoCodecArgs('mp4', plan.videoBitrate, encoder)],
    ...['-c:a', 'aac', '-b:a', '192k', '-movflags', '+faststart', join(folder, 'by-hand.mp4')],
  ]
  const jobs = jobsIn(folder, films)
  // With a budget of 1.02, ours may take 10.2 s where the command takes 10 s.
  return compare({
    name: `whole export, ${names.length * clipS} s of 1080p with sound`,
    // The plan may be rendered in two rounds, and a fresh copy keeps changes made in one from
    // reaching the next.
    ours: () => jobs.runLocalRenderPlan(structuredClone(plan)),
    byHand: () => runFfmpeg(...byHand),
    byHandName: 'one FFmpeg command by hand',
    budget: 1.02,
  })
}

/** What the shell's side of an hour-long export holds in memory; the picture is small so that it ends soon. */
async function memoryOfAnHour(folder: string): Promise<Figure> {
  const clip = join(folder, 'small.mp4')
  await runFfmpeg(
    ...['-f', 'lavfi', '-i', `testsrc2=s=64x36:r=${fps}`, '-f', 'lavfi', '-i', 'sine', '-t', '121'],
    ...['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', clip],
  )
  // Thirty chunks of 120 s make the hour, 3,000 frames each and 90,000 in all. The source runs for
  // 121 s, so no chunk reaches its very end.
  const chunks = Array.from({ length: 30 }, () => [{ clip: 'small', frames: 120 * fps }])
  const plan: RenderPlan = plainPlan(chunks, { width: 64, height: 36, audio: null })
  // A caption every nine seconds or so.
  const caption = execFileSync(ffmpeg, [
    ...['-v', 'error', '-f', 'lavfi', '-i', 'nullsrc=s=240x60,geq=random(1)*255:128:128', '-frames:v', '1'],
    ...['-f', 'image2pipe', '-c:v', 'png', '-'],
  ]).toString('base64')
  // The entries share one string here, but the JSON file spells it out 400 times, so the other
  // process has to take in the full weight. Random noise also makes a PNG that hardly shrinks.
  plan.sources.push(...Array.from({ length: 400 }, (_, i) => ({ data: caption, label: `title-${i}` })))
  const planFile = join(folder, 'plan.json')
  await writeFile(planFile, JSON.stringify({ plan, clips: { small: clip } }))
  const program = join(folder, 'renderAlone.mjs')
  await bundle(resolve('shell/render/testing/renderAlone.ts'), program, true)
  // A process of its own keeps the memory of this bench out of the peak. Output beyond 64 MiB
  // would make the call fail.
  const { stdout } = await promisify(execFile)(process.execPath, [program, folder, planFile], {
    maxBuffer: 2 ** 26,
  })
  // Only the last line is parsed, so the program may print others before it.
  const { peakMemoryMB } = JSON.parse(stdout.trim().split('\n').at(-1) ?? '') as { peakMemoryMB: number }
  return { name: 'memory of the shell for a one-hour export', value: peakMemoryMB, unit: 'MB', budget: 300 }
}

export const benches: Bench[] = [
  {
    name: 'export',
    async run() {
      const folder = await mkdtemp(join(tmpdir(), 'tovu-bench-'))
      try {
        return [await wholeExport(folder), await memoryOfAnHour(folder)]
      } finally {
        await rm(folder, { recursive: true })
      }
    },
  },
]
