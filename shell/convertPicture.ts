import { runFfmpeg } from '../media/startFfmpeg'

/** Has FFmpeg write a file anew as the output says; whether it did. */
export async function convertPicture(
  ffmpeg: string,
  file: string,
  output: readonly string[],
): Promise<boolean> {
  const { isDone } = await runFfmpeg(ffmpeg, { options: ['-y'], inputs: [{ file }], output })
  return isDone
}
