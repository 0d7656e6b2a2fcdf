/*
 * Encodes a WAV file as MP3, stores its bytes as a blob and adds a file record that points to it.
 * The caller gets what it needs to find and play the new file.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { runFfmpeg } from '../../media/startFfmpeg'
import type { Cloud } from '../cloud'
import { checkRoom } from '../files/quota'
import { addFile, type NewFile, streamPathOf } from '../files/records'
import { Refusal } from '../refusal'

type SoundPlace = Pick<NewFile, 'workspaceId' | 'scope' | 'scopeId' | 'folderId' | 'displayName'>

/** Puts a sound that was made here among the files of a workspace. */
export async function keepSound(cloud: Cloud, wav: string, place: SoundPlace, filters: string[] = []) {
  // Written beside the WAV file and not removed here, so the caller's folder has to be cleared
  // afterwards.
  const mp3 = `${wav}.mp3`
  // The filters are joined with commas into one FFmpeg chain and run in the order given.
  const run = await runFfmpeg(cloud.ffmpeg.program, {
    inputs: [{ file: wav }],
    output: [
      ...(filters.length > 0 ? ['-af', filters.join()] : []),
      ...['-ar', '48000', '-c:a', 'libmp3lame', '-b:a', '128k', mp3],
    ],
  })
  if (!run.isDone) throw new Refusal(501, 'FFmpeg on this computer can’t write MP3 files.')
  const { size } = await stat(mp3)
  // Measured on the finished MP3, and before the blob is stored, so a refusal leaves nothing
  // behind.
  await checkRoom(cloud, place.workspaceId, size)
  const blob = await cloud.blobs.receive(createReadStream(mp3))
  const file = addFile(cloud, { ...place, mimeType: 'audio/mpeg', size, blob, category: 'voice' })
  return { orgFileId: file.id, streamPath: streamPathOf(file), mimeType: file.mimeType }
}

export function checkFfmpeg({ ffmpeg }: Cloud): void {
  if (!ffmpeg.isPresent) throw new Refusal(501, 'This needs FFmpeg, which was not found on this computer.')
}
