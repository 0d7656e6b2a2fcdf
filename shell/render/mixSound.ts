import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { materialiseLuts } from './colourTables'
import { persevere } from './failurePolicy'
import { filesOf, inputArgs, silenceArgs, silenceSubstitution } from './inputs'
import { hasLength } from './probe'
import { runFf } from './runFf'
import { putInPlace, soundCodec, soundName, unfinished, type Workshop } from './workshop'

/** Mixes the whole output's sound into one file; `onShare` hears how much of it is done, from 0 to 1. */
export async function mixSound({ job, ffmpeg }: Workshop, onShare: (share: number) => void): Promise<void> {
  const { manifest, plan } = job
  const { audio, durationMs, audioBitrate } = plan
  if (!audio) return
  if (manifest.audioDone && (await hasLength(ffmpeg, join(job.dir, soundName(plan)), durationMs / 1000)))
    return
  const codec = soundCodec(plan)
  const bitrate =
    codec.args.includes('-b:a') || ['wav', 'flac'].includes(codec.extension)
      ? []
      : ['-b:a', String(audioBitrate)]
  const sounds = new Map<string, Promise<boolean>>()

  await persevere(job, filesOf(manifest.sourcePaths, audio.inputs), async () => {
    const withTables = await materialiseLuts(plan.luts, audio.filterComplex, job.dir)
    const { graph, extraInputs } = await silenceSubstitution(
      ffmpeg,
      withTables,
      audio.inputs,
      manifest.sourcePaths,
      sounds,
    )
    await writeFile(join(job.dir, 'audio.graph'), graph)
    const args = [
      ...inputArgs(plan, manifest.sourcePaths, audio.inputs, true),
      ...silenceArgs(extraInputs),
      ...['-filter_complex_script', 'audio.graph', '-map', audio.out, '-vn', ...codec.args, ...bitrate],
      unfinished(job, soundName(plan)),
    ]
    await runFf(job, ffmpeg, args, us => onShare(Math.min(1, us / 1000 / durationMs)))
    await putInPlace(job, soundName(plan))
    manifest.audioDone = true
    await job.save()
  })
  onShare(1)
}
