/*
 * Runs a whole render as one FFmpeg process: the job is checked, its inputs are gathered in a
 * temporary folder, the filter graph is written there as a file, and an MP4 is made next to it.
 * One render runs at a time, and the running flag, the cancel flag, the child process and the
 * folder are shared between the render and calls that arrive while it runs. A failed render
 * removes its own folder, while a finished one leaves it in place, since the answered path points
 * into it, until cleanup is called.
 */
import type { ChildProcess } from 'node:child_process'
import { createWriteStream, existsSync } from 'node:fs'
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pipeline } from 'node:stream/promises'
import { graphFromFile } from '../../media/ffmpegVersion'
import { type FfmpegCommand, startFfmpeg } from '../../media/startFfmpeg'
import type { LocalRenderInput, LocalRenderJob } from '../../bridge/localRender'
import { fieldsOf, messageOf } from '../calls'
import { h264Encoder, videoCodecArgs } from './codecs'
import { materialiseLuts } from './colourTables'
import type { RenderDeps } from './deps'
import type { FfmpegFinder } from './ffmpegFinder'
import { safeName } from './fileNames'
import { safeGraph, safeLabel } from './graphText'
import { silenceSubstitution } from './inputs'
import { StreamFinder } from './probe'
import { decodePng, grantIdOf } from './sources'
import { pictureNumbers, soundBitrate } from './validatePlan'

type OnProgress = (percent: number, stage: string) => void

/** Renders one graph in one FFmpeg run: no pauses, no second attempt, nothing left after a restart. */
export class SinglePassRender {
  readonly #finder: FfmpegFinder
  readonly #pathForGrant: RenderDeps['pathForGrant']
  #running = false
  /**
   * Set by a cancel and read by #run, so that a cancel which comes before there is a child process
   * still stops the render.
   */
  #cancelled = false
  #child: ChildProcess | null = null
  #folder: string | null = null

  constructor(finder: FfmpegFinder, pathForGrant: RenderDeps['pathForGrant']) {
    this.#finder = finder
    this.#pathForGrant = pathForGrant
  }

  async runLocalRender(raw: unknown, onProgress: OnProgress): Promise<{ path: string; sizeBytes: number }> {
    // A second call is refused before the try block, so its finally can't clear the flag of the
    // render that is under way.
    if (this.#running) throw new Error('a render is already in progress')
    this.#running = true
    this.#cancelled = false
    // Stays empty until mkdtemp succeeds, so that a failure before then deletes nothing, not even
    // the folder of an earlier render that #folder still names.
    let folder = ''
    try {
      const ffmpeg = await this.#finder.readyFfmpeg(onProgress)
      const job = checkedJob(raw)
      this.#folder = folder = await mkdtemp(join(tmpdir(), `tovu-render-${Date.now()}-`))
      return await this.#render(job, folder, ffmpeg, onProgress)
    } catch (error) {
      // An error of the removal is swallowed, so that the caller sees why the render failed.
      if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {})
      throw error
    } finally {
      this.#running = false
    }
  }

  cancelLocalRender(): void {
    // With no render under way this stores false. During the fetching there is no child to kill,
    // and the flag takes effect once #run begins.
    this.#cancelled = this.#running
    this.#child?.kill('SIGTERM')
  }

  /** Deletes the latest output with its folder. */
  async cleanup(): Promise<void> {
    // A folder that a running render still writes to is left alone.
    if (this.#folder && !this.#running)
      await rm(this.#folder, { recursive: true, force: true }).catch(() => {})
    this.#folder = null
  }

  async #render(job: LocalRenderJob, folder: string, ffmpeg: string, onProgress: OnProgress) {
    const withTables = await materialiseLuts(job.luts, job.filterComplex, folder)
    onProgress(0, 'Fetching media')
    const paths: string[] = []
    // Inputs are fetched one after another, and share the first 12 percent: with three of them the
    // reports are 4, 8 and 12.
    for (const [index, input] of job.inputs.entries()) {
      paths.push(await this.fetchInput(input, index, folder))
      onProgress(Math.round((paths.length / job.inputs.length) * 12), 'Fetching media')
    }
    const inputs = paths.map((_, source) => ({ source }))
    const streams = new StreamFinder(ffmpeg)
    const { graph, silences } = await silenceSubstitution(streams, withTables, inputs, paths)
    if (silences.length > 0) onProgress(12, 'Preparing silent tracks')
    await writeFile(join(folder, 'graph.txt'), graph)

    const path = join(folder, `${safeName(job.outputName)}.mp4`)
    const { width, height, fps, map } = job
    const output = [
      ...(await graphFromFile(ffmpeg, 'graph.txt')),
      ...['-map', map.video],
      ...(map.audio ? ['-map', map.audio] : []),
      ...videoCodecArgs('mp4', job.videoBitrate, await h264Encoder(ffmpeg)),
      ...['-r', String(fps), '-s', `${width}x${height}`, '-movflags', '+faststart'],
      ...(map.audio ? ['-c:a', 'aac', '-b:a', String(job.audioBitrate)] : []),
      path,
    ]
    // The silent tracks come after the files, so that the files keep their FFmpeg input numbers:
    // with three files these are 0 to 2, and the silences start at 3.
    const command = {
      options: ['-y', '-progress', 'pipe:1', '-nostats'],
      inputs: [...paths.map(file => ({ file })), ...silences],
      output,
    }
    onProgress(12, 'Rendering')
    // Rendering takes 12 to 99 percent: 5 s done of a 10 s film gives 12 + 43.5, rounded to 56.
    // The cap of 87 holds when FFmpeg's time runs past the planned duration, and 100 is kept for a
    // file that is known to exist.
    await this.#run(ffmpeg, command, folder, ms => {
      if (job.durationMs > 0)
        onProgress(Math.round(12 + Math.min(87, (ms / job.durationMs) * 87)), 'Rendering')
    })
    if (!existsSync(path)) throw new Error('The renderer produced no file.')
    onProgress(100, 'Finished')
    return { path, sizeBytes: (await stat(path)).size }
  }

  async #run(
    ffmpeg: string,
    command: FfmpegCommand,
    folder: string,
    onTime: (ms: number) => void,
  ): Promise<void> {
    if (this.#cancelled) throw new Error('Render cancelled.')
    const child = startFfmpeg(ffmpeg, command, folder)
    this.#child = child
    let said = ''
    createInterface(child.stdout).on('line', line => {
      // FFmpeg's progress output is lines of key=value. The time is in microseconds, so
      // out_time_us=2500000 becomes 2500 ms; a value that isn't made of digits, such as N/A, is
      // passed over.
      const us = /^out_time_us=(\d+)/.exec(line)?.[1]
      if (us) onTime(Number(us) / 1000)
    })
    // Keeps the last 4000 characters only, which bounds the memory and still holds the final
    // messages. Reading stderr also keeps FFmpeg from blocking on a full pipe.
    child.stderr.setEncoding('utf8').on('data', (text: string) => (said = (said + text).slice(-4000)))
    try {
      await new Promise<void>((done, fail) => {
        child.once('error', error => fail(new Error(`Could not start the renderer: ${messageOf(error)}`)))
        // Waits for close and not exit, so that the output streams have ended and the logged text
        // is complete.
        child.once('close', (code, signal) => {
          if (code === 0) return done()
          // FFmpeg can catch SIGTERM and exit with a code of its own, in which case signal is null
          // and only the flag tells a cancel from a failure.
          const isCancelled = signal !== null || this.#cancelled
          if (!isCancelled) console.error(`FFmpeg failed:\n${said}`)
          fail(new Error(isCancelled ? 'Render cancelled.' : `Render failed (exit ${code}).`))
        })
      })
    } finally {
      this.#child = null
    }
  }

  async fetchInput(input: LocalRenderInput, index: number, folder: string): Promise<string> {
    const { data, url, label } = input
    if (data) {
      // Buffer.from skips characters that aren't base64 without an error, so they are refused
      // here.
      if (!/^[A-Za-z\d+/=]+$/.test(data)) throw new Error('image input is not base64')
      if (data.length > 60_000_000) throw new Error('image input is absurdly large')
      const path = join(folder, `image-${index}.png`)
      await writeFile(path, decodePng(data, 'image input is not a PNG'))
      return path
    }
    if (!url) throw new Error('input has neither a url nor data')
    // A grant names a file on this device. It is used where it lies and not copied, so removing
    // the render's folder doesn't touch it.
    const grant = grantIdOf(url)
    if (grant !== null) {
      const path = this.#pathForGrant(grant)
      if (!path) throw new Error(`input ${index} is no longer available on this device`)
      if (!existsSync(path)) throw new Error(`input ${index} has moved or been deleted`)
      return path
    }
    if (!/^https?:\/\//i.test(url)) throw new Error(`input ${index} is not an http(s) URL`)
    const response = await fetch(url, { headers: input.headers })
    if (!response.ok || !response.body) throw new Error(`could not fetch input ${index} (${response.status})`)
    // The index keeps two inputs with the same label from overwriting each other.
    const path = join(folder, `in-${index}-${safeName(label)}`)
    await pipeline(response.body, createWriteStream(path))
    return path
  }
}

/**
 * Turns the untyped request into a job, or throws. The order of the last spread matters: the
 * checked numbers, graph and map come after the raw fields and so replace them. A missing or zero
 * audio bitrate becomes 128000, and a map without audio gives a film without sound.
 */
function checkedJob(raw: unknown): LocalRenderJob {
  const fields = fieldsOf(raw)
  const numbers = {
    ...pictureNumbers(fields),
    audioBitrate: soundBitrate(fields.audioBitrate || 128_000),
  }
  const filterComplex = safeGraph(fields.filterComplex)
  const { video, audio } = fieldsOf(fields.map)
  const map = {
    video: safeLabel(video, 'map.video'),
    ...(audio ? { audio: safeLabel(audio, 'map.audio') } : {}),
  }
  const { inputs } = fields
  if (!Array.isArray(inputs) || inputs.length < 1 || inputs.length > 64)
    throw new Error('inputs missing, or too many')
  return { ...(raw as LocalRenderJob), ...numbers, filterComplex, map }
}
