/*
 * Answers a request for a cleaner voice by adding a new MP3 to the workspace beside the recorded
 * file. FFmpeg first decodes the recording to raw samples, the voice thread takes the noise out of
 * them, and `keepSound` encodes the result with the `polish` filters and stores it. Both files in
 * between lie in a temporary folder that lasts only as long as this work.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { toTheClock } from '../../media/soundClock'
import { runFfmpeg } from '../../media/startFfmpeg'
import type { Cloud } from '../cloud'
import { type FileRow, liveFile } from '../files/records'
import { Refusal } from '../refusal'
import { type App, fields, oneOf, type Passed, text } from '../shapes'
import { cleanUpRate, type Strength } from './cleanUpSound'
import { inOwnFolder } from './inOwnFolder'
import { checkFfmpeg, keepSound } from './keepSound'
import { voiceWork } from './voices/voiceWork'

/** Quiet words come up again after the loud ones were held down; so does what noise is left. */
const makeUpDb = 3

/** Softens sharp sounds and evens out the level. */
const polish = [
  'deesser=i=0.3',
  'acompressor=threshold=0.1:ratio=2.5:attack=15:release=250',
  `volume=${makeUpDb}dB`,
]

const id = text({ min: 1, max: 100 })
const cleanUpBody = fields(
  { orgFileId: id },
  { strength: oneOf('light', 'standard', 'strong'), label: text(), requestId: id },
)

/** Takes the noise out of recorded voices. */
export function cleanUpRoutes(app: App, cloud: Cloud): void {
  const cleanUpOnce = cloud.finishedWork.once(
    'cleanup',
    (workspaceId, { orgFileId, strength }: Passed<typeof cleanUpBody>) =>
      cleanUp(cloud, liveFile(cloud, workspaceId, orgFileId), strength ?? 'standard'),
  )
  app.post('/voice-cleanup', { schema: { body: cleanUpBody } }, async ({ workspaceId, body }) => {
    // Comes before `cleanUpOnce`, so a missing FFmpeg is refused before any work starts.
    checkFfmpeg(cloud)
    return { data: await cleanUpOnce(workspaceId, body) }
  })
}

function cleanUp(cloud: Cloud, file: FileRow, strength: Strength) {
  return inOwnFolder(join(tmpdir(), 'tovu-clean-up-'), async folder => {
    const source = join(folder, 'recorded.raw')
    const target = join(folder, 'cleaned.wav')
    // Raw samples carry no header, so channel count, format and rate must match what
    // `cleanUpSound` expects. Only the first audio stream is taken.
    const reading = await runFfmpeg(cloud.ffmpeg.program, {
      inputs: [{ file: cloud.blobs.pathOf(file.blob) }],
      output: [
        ...['-map', '0:a:0', '-ac', '1'],
        ...['-af', toTheClock(cleanUpRate)],
        ...['-f', 's16le', source],
      ],
    })
    if (!reading.isDone) throw new Refusal(422, `“${file.displayName}” holds no sound that can be read.`)
    const floors = await voiceWork(cloud.voiceThread).cleanUpSound({ source, target, strength })
    const { workspaceId, scope, scopeId, folderId } = file
    // Only the last extension goes: “talk.one.wav” becomes “talk.one (enhanced).mp3”.
    const displayName = `${file.displayName.replace(/\.[^.]+$/, '')} (enhanced).mp3`
    const kept = await keepSound(
      cloud,
      target,
      { workspaceId, scope, scopeId, folderId, displayName },
      polish,
    )
    // The floors are measured before `polish` adds its 3 dB, so that is added here: -75 becomes
    // -72. With -60 before and -62 after, the sum of -59 is capped at -60.
    return {
      ...kept,
      strength,
      noiseFloorBeforeDb: floors.beforeDb,
      noiseFloorAfterDb: Math.min(floors.beforeDb, floors.afterDb + makeUpDb),
      durationMs: floors.durationMs,
    }
  })
}
