import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sampleClip, SAMPLE_LAYERS } from '../editor/model/testing/sampleComp'
import type { ClipSketch } from '../editor/model/testing/sampleComp'
import type { EditorComposition } from '../editor/model/types'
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
    const length = CLIP_S + (i === 2 || i === 3 ? 0.5 : 0)
    return ['-ss', i === 3 ? '0.5' : '1', '-t', String(length), '-i', film(i)]
  })
  const graph =
    `[0:v][1:v]concat=n=2[a];[2:v][3:v]xfade=duration=1:offset=4.5,settb=AVTB[b];` +
    `[a][b][4:v][5:v]concat=n=4[c];[c][6:v]overlay=510:800:enable='between(t,3,8)'[v]`
  return [...inputs.flat(), '-i', picture(), '-filter_complex', graph, '-map', '[v]']
}

const CUTS = 40
const CUT_S = 0.5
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

/** From the plan to the finished file, beside a command that ends in the same way. */
async function renderFilm({ name, composition, byHand, byHandName, budget }: Film): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  try {
    const plan = planOf(composition)
    const films = Array.from({ length: CLIPS }, (_, i) => [String(i), film(i)])
    const jobs = jobsIn(folder, Object.fromEntries(films) as Record<string, string>)
    const codec = videoCodecArgs('mp4', plan.videoBitrate, await h264Encoder(ffmpeg))
    const command = [...byHand(folder), ...codec, join(folder, 'by-hand.mp4')]
    return await compare({
      name,
      ours: () => jobs.runLocalRenderPlan(structuredClone(plan)),
      byHand: () => runFfmpeg(...command),
      byHandName,
      budget,
    })
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export const benches: Bench[] = [
  {
    name: 'render',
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
    ],
  },
]
