import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { RenderInput, RenderPlan } from '../../../bridge/renderPlan'
import { graphFromFile } from '../../../media/ffmpegVersion'
import { runFfmpeg } from '../../../media/startFfmpeg'
import { materialiseLuts } from '../../../shell/render/colourTables'
import { stepInputs } from '../../../shell/render/inputs'
import { validatePlan } from '../../../shell/render/validatePlan'

/** Runs compiled plans through the real FFmpeg, so that tests can look at frames and listen to samples. */

const media = resolve('dist/test-media')

/** Footage made by FFmpeg from the given arguments, once; answers its path. */
export function madeFootage(name: string, args: readonly string[]): string {
  const path = join(media, name)
  if (existsSync(path)) return path
  mkdirSync(media, { recursive: true })
  const unfinished = join(media, `unfinished-${process.pid}-${name}`)
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...args, unfinished])
  renameSync(unfinished, path)
  return path
}

interface Step {
  inputs: RenderInput[]
  filterComplex: string
  out: string
}

/** Lets the shell check the plan, and runs steps of it as the shell would; answers what they write. */
async function runSteps(
  raw: RenderPlan,
  steps: readonly Step[],
  output: readonly string[],
): Promise<Buffer[]> {
  const plan = validatePlan(structuredClone(raw))
  const folder = mkdtempSync(join(tmpdir(), 'tovu-plan-'))
  try {
    const paths = plan.sources.map(({ url, data }, i) => {
      if (url !== undefined) return url
      const path = join(folder, `picture-${i}.png`)
      writeFileSync(path, Buffer.from(data, 'base64'))
      return path
    })
    const outputs: Buffer[] = []
    for (const { inputs, filterComplex, out } of steps) {
      writeFileSync(join(folder, 'graph'), await materialiseLuts(plan.luts, filterComplex, folder))
      // The frames are tiny, and threads would only wait for each other.
      const command = {
        options: ['-v', 'error', '-filter_complex_threads', '1'],
        inputs: stepInputs(plan, paths, inputs),
        output: [...(await graphFromFile('ffmpeg', 'graph')), '-map', out, ...output, '-'],
      }
      const ran = await runFfmpeg('ffmpeg', command, { cwd: folder, maxBuffer: 1 << 30 })
      if (!ran.isDone) throw new Error(ran.log)
      outputs.push(ran.output)
    }
    return outputs
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** A decoded picture: brightness and the two colour differences, each at the full size of its plane. */
export class Frame {
  constructor(
    readonly bytes: Buffer,
    readonly width: number,
    readonly height: number,
  ) {}

  /** Red, green and blue at a place given in parts of the frame, by BT.709 with video levels. */
  rgbAt(x: number, y: number): [number, number, number] {
    const { width: w, height: h, bytes } = this
    const [px, py] = [Math.min(w - 1, Math.floor(x * w)), Math.min(h - 1, Math.floor(y * h))]
    const chroma = (py >> 1) * (w / 2) + (px >> 1)
    const luma = ((bytes[py * w + px] ?? 0) - 16) * (255 / 219)
    const u = ((bytes[w * h + chroma] ?? 0) - 128) * (255 / 224)
    const v = ((bytes[(w * h * 5) / 4 + chroma] ?? 0) - 128) * (255 / 224)
    const level = (value: number) => Math.round(Math.min(255, Math.max(0, value)))
    return [level(luma + 1.5748 * v), level(luma - 0.1873 * u - 0.4681 * v), level(luma + 1.8556 * u)]
  }
}

/** Every frame of a plan, as its graphs deliver them. */
export async function renderedFrames(plan: RenderPlan): Promise<Frame[]> {
  const { width, height, chunks } = plan
  const size = (width * height * 3) / 2
  const outputs = await runSteps(plan, chunks, ['-f', 'rawvideo'])
  return outputs.flatMap(bytes =>
    Array.from(
      { length: bytes.length / size },
      (_, i) => new Frame(bytes.subarray(i * size, (i + 1) * size), width, height),
    ),
  )
}

/** The left channel of a plan's sound at 48 kHz, 1 being full scale. Every sample stands where players play it. */
export async function renderedSound(plan: RenderPlan): Promise<Float32Array> {
  const steps = [plan.audio].flatMap(audio => {
    if (!audio) return []
    const played = `${audio.out}aresample=async=1:first_pts=0[played]`
    return [{ ...audio, filterComplex: `${audio.filterComplex};${played}`, out: '[played]' }]
  })
  const [bytes = Buffer.alloc(0)] = await runSteps(plan, steps, ['-f', 'f32le'])
  return Float32Array.from({ length: bytes.length / 8 }, (_, i) => bytes.readFloatLE(i * 8))
}

/** A PNG of one colour, as a page would hand it over. */
export function plainPicture(color: string, width: number, height: number): string {
  const source = `color=${color}:s=${width}x${height},format=rgba`
  return readFileSync(
    madeFootage(`plain-${color}-${width}x${height}.png`, ['-f', 'lavfi', '-i', source, '-frames:v', '1']),
  ).toString('base64')
}

/** Effective loudness of a stretch of sound. */
export function loudness(sound: Float32Array, fromMs: number, toMs: number): number {
  const part = sound.subarray(fromMs * 48, toMs * 48)
  return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / Math.max(1, part.length))
}

/** Pitch of a stretch of a pure tone, by the times that it crosses zero upwards. */
export function pitchHz(sound: Float32Array, fromMs: number, toMs: number): number {
  const part = sound.subarray(fromMs * 48, toMs * 48)
  let crossings = 0
  for (let i = 1; i < part.length; i++) if ((part[i - 1] ?? 0) < 0 && (part[i] ?? 0) >= 0) crossings++
  return crossings / ((toMs - fromMs) / 1000)
}
