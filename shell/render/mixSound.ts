/*
 * Makes the sound of a whole render as one file, apart from the pictures. `soundStep` turns the
 * plan's audio graph into inputs and output options, and `mixSound` runs them, retrying through
 * `persevereWith`, then puts the file in place and notes it in the manifest. Since `soundStep` can
 * number its inputs after others, its result also fits a command that has inputs of its own in
 * front.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RenderAudioGraph } from '../../bridge/renderPlan'
import { graphFromFile } from '../../media/ffmpegVersion'
import type { FfmpegCommand } from '../../media/startFfmpeg'
import { materialiseLuts } from './colourTables'
import { silenceSubstitution, stepInputs } from './inputs'
import { persevereWith } from './nameTheClip'
import { hasLength } from './probe'
import { runFf } from './runFf'
import { putInPlace, soundCodec, soundName, unfinished, type Workshop } from './workshop'

/** Mixes the whole output's sound into one file; `onShare` hears how much of it is done, from 0 to 1. */
export async function mixSound(shop: Workshop, onShare: (share: number) => void): Promise<void> {
  const { job, ffmpeg } = shop
  const { manifest, plan } = job
  const { audio, durationMs } = plan
  if (!audio) return
  // After a restart the flag alone isn't enough: the file must also have the film's length, or it
  // is mixed again.
  if (manifest.audioDone && (await hasLength(ffmpeg, join(job.dir, soundName(plan)), durationMs / 1000)))
    return

  await persevereWith(shop, audio.inputs, 'sound', async () => {
    const { inputs, output } = await soundStep(shop, audio)
    const command = { inputs, output: [...output, '-vn', unfinished(job, soundName(plan))] }
    await runFf(job, ffmpeg, command, us => onShare(Math.min(1, us / 1000 / durationMs)))
    await putInPlace(job, soundName(plan))
    // Set only once the file is in place, so that a render cut short before this mixes the sound
    // anew.
    manifest.audioDone = true
    await job.save()
  })
  onShare(1)
}

/** What FFmpeg needs to make the sound, after a number of other inputs. */
export async function soundStep(
  { job, ffmpeg, streams }: Workshop,
  audio: RenderAudioGraph,
  inputsBefore = 0,
): Promise<Pick<FfmpegCommand, 'inputs' | 'output'>> {
  const { manifest, plan } = job
  const withTables = await materialiseLuts(plan.luts, audio.filterComplex, job.dir)
  const { graph, silences } = await silenceSubstitution(
    streams,
    withTables,
    audio.inputs,
    manifest.sourcePaths,
  )
  // The graph counts its inputs from 0. With three inputs before them, `[1:a]` becomes `[4:a]`;
  // the silences shift alike, as they come right after the sound's own inputs.
  const renumbered = graph.replace(/\[(\d+):a\]/g, (_, index) => `[${Number(index) + inputsBefore}:a]`)
  await writeFile(join(job.dir, 'audio.graph'), renumbered)

  const codec = soundCodec(plan)
  // Only where the codec's arguments don't set a bitrate already, and not for WAV or FLAC.
  const hasBitrate = !codec.args.includes('-b:a') && !['wav', 'flac'].includes(codec.extension)
  return {
    inputs: [...stepInputs(plan, manifest.sourcePaths, audio.inputs, true), ...silences],
    output: [
      ...(await graphFromFile(ffmpeg, 'audio.graph')),
      ...['-map', audio.out, ...codec.args],
      ...(hasBitrate ? ['-b:a', String(plan.audioBitrate)] : []),
    ],
  }
}
