import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sampleClip, SAMPLE_LAYERS } from '../editor/model/testing/sampleComp'
import type { ClipSketch } from '../editor/model/testing/sampleComp'
import type { EditorComposition } from '../editor/model/types'
import type { OverlayPatch } from '../editor/render/overlayPatch'
import { compileRenderPlan } from '../editor/render/plan/compileRenderPlan'
import type { RenderPlanOptions } from '../editor/render/plan/planOptions'
import { madeFootage } from '../editor/render/testing/runPlan'
import { videoCodecArgs } from '../shell/render/codecs'
import { inputArgs } from '../shell/render/inputs'
import type { Bench, Figure } from './bench'

const CLIPS = 6
const CLIP_S = 10
const ROUNDS = 3

const film = (i: number) =>
  madeFootage(`bench-1080p-${i}.mp4`, [
    ...[
      '-f',
      'lavfi',
      '-i',
      `testsrc2=s=1920x1080:r=30:d=${CLIP_S + 2}`,
      '-vf',
      `hue=h=${i * 50},noise=alls=6:allf=t`,
    ],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-b:v', '12M', '-pix_fmt', 'yuv420p'],
  ])
const picture = () =>
  madeFootage('bench-title.png', [
    '-f',
    'lavfi',
    '-i',
    'color=white@0.9:s=900x160,format=rgba',
    '-frames:v',
    '1',
  ])

function composition(withTitle: boolean): { composition: EditorComposition; options: RenderPlanOptions } {
  const clips: ClipSketch[] = Array.from({ length: CLIPS }, (_, i) => ({
    ...{ id: `M${i}`, startMs: i * CLIP_S * 1000, durationMs: CLIP_S * 1000, inMs: 1000 },
    ...{ srcUrl: film(i), srcDurationMs: (CLIP_S + 2) * 1000 },
    ...(withTitle && i === 2 && { transitionAfter: { type: 'fade', durationMs: 1000 } }),
  }))
  if (withTitle) clips.push({ id: 'T', startMs: 5000, durationMs: 5000 })
  const patch: OverlayPatch = {
    ...{ clipId: 'T', startMs: 5000, endMs: 10_000, x: 510, y: 800, w: 900, h: 160, dx: 0, dy: 0 },
    data: readFileSync(picture(), 'base64'),
  }
  return {
    composition: {
      ...{ width: 1920, height: 1080, fps: 30, extraAspects: [], snapMode: false, cloudSync: false },
      tracks: [...SAMPLE_LAYERS],
      clips: clips.map(sampleClip),
    },
    options: {
      ...(withTitle && { textOverlays: [patch] }),
      sourceDims: Object.fromEntries(clips.map(clip => [clip.id, { w: 1920, h: 1080 }])),
      machine: { memoryMiB: 8192, vcpus: 8 },
    },
  }
}

/** The same picture as an editor of command lines would make it. */
function handWritten(withTitle: boolean): string[] {
  const films = Array.from({ length: CLIPS }, (_, i) => film(i))
  const crossed = withTitle ? 0.5 : 0
  const inputs = films.flatMap((path, i) => {
    const length = CLIP_S + (i === 2 || i === 3 ? crossed : 0)
    return ['-ss', String(i === 3 ? 1 - crossed : 1), '-t', String(length), '-i', path]
  })
  const labels = (from: number, to: number) =>
    films
      .slice(from, to)
      .map((_, i) => `[${from + i}:v]`)
      .join('')
  if (!withTitle) return [...inputs, '-filter_complex', `${labels(0, 6)}concat=n=6[v]`]
  const graph =
    `${labels(0, 2)}concat=n=2[a];[2:v][3:v]xfade=duration=1:offset=9.5,settb=AVTB[b];` +
    `[a][b][4:v][5:v]concat=n=4[c];[c][6:v]overlay=510:800:enable='between(t,5,10)'[v]`
  return [...inputs, '-i', picture(), '-filter_complex', graph]
}

function seconds(cwd: string, args: readonly string[]): number {
  const start = performance.now()
  const codec = videoCodecArgs('mp4', 12_000_000, 'libx264')
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...args, ...codec, join(cwd, 'out.mp4')], { cwd })
  return (performance.now() - start) / 1000
}

async function compare(name: string, budget: number, withTitle: boolean): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  try {
    const { composition: project, options } = composition(withTitle)
    const { plan, reasons } = compileRenderPlan(project, options)
    const chunk = plan?.chunks[0]
    if (!plan || !chunk) throw new Error(reasons.join('; '))
    const paths = plan.sources.map(({ url }) => url ?? picture())
    writeFileSync(join(folder, 'graph'), chunk.filterComplex)
    const ours = [
      ...inputArgs(plan, paths, chunk.inputs),
      '-filter_complex_script',
      'graph',
      '-map',
      chunk.out,
    ]
    const byHand = [...handWritten(withTitle), '-map', '[v]']
    // Taken in turns, so that a busy machine slows both down.
    const taken = Array.from(
      { length: ROUNDS },
      () => [seconds(folder, ours), seconds(folder, byHand)] as const,
    )
    const least = (which: 0 | 1) => Math.min(...taken.map(times => times[which]))
    return {
      ...{ name, value: least(0), unit: 's', budget: least(1) * budget },
      comparedWith: { name: 'one FFmpeg command by hand', value: least(1) },
    }
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export const benches: Bench[] = [
  {
    name: 'render',
    run: async () => [
      await compare('60 s of 1080p, plain cuts', 1.1, false),
      await compare('60 s of 1080p, title and cross-fade', 1.25, true),
    ],
  },
]
