/*
 * Serves the list of voices, a short sample of one voice, and voice-overs made from a script with
 * a cast. For a voice-over, the lines are first matched to voices and checked, then spoken, spoken
 * again faster if they overrun a wanted length, laid into one mix and kept as an MP3. Speaking
 * goes through voiceWork, and problems with the script or voice are thrown as a Refusal before
 * anything is spoken.
 */
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Cloud } from '../../cloud'
import { placeFor } from '../../files/folders'
import { Refusal } from '../../refusal'
import { type App, fields, listOf, oneOf, type Passed, type Shape, text } from '../../shapes'
import { inOwnFolder } from '../inOwnFolder'
import { checkFfmpeg, keepSound } from '../keepSound'
import { wavHeader } from '../wavHeader'
import { hurryToFit, lineStarts } from './dialogue'
import { mixDialogue } from './mixDialogue'
import type { SpokenText } from './speak'
import { speakableText } from './speakableText'
import { speechRate } from './speechRate'
import { engineVoice, speedRange, voices } from './voices'
import { voiceWork } from './voiceWork'

const id = text({ min: 1, max: 100 })
/**
 * Carries no bounds, because soundSpeed later pulls the number into speedRange instead of turning
 * the request down.
 */
const speed: Shape<number> = { type: 'number' }
const milliseconds: Shape<number> = { type: 'number', minimum: 0, maximum: 24 * 3_600_000 }

const sampleBody = fields({ voiceId: id }, { speed })
const scriptBody = fields(
  {
    cast: listOf(fields({ id: text(), voiceId: text() }, { voiceName: text(), speed }), 20),
    script: listOf(
      fields({ characterId: text(), text: text() }, { startMs: milliseconds, pauseAfterMs: milliseconds }),
      500,
    ),
  },
  { targetMs: milliseconds, fit: oneOf('speed', 'none'), label: text(), requestId: id },
)

/** The voices of this computer, and what they say. */
export function voiceRoutes(app: App, cloud: Cloud): void {
  app.get('/voices', () => ({ data: { voices, modes: [neutral], speedRange } }))

  app.post('/voices/sample', { schema: { body: sampleBody } }, async ({ body }, reply) => {
    const voice = engineVoice(body.voiceId) ?? unknownVoice(body.voiceId)
    const [sound] = await voiceWork(cloud.voiceThread).speak([
      { text: sampleText, voice, speed: soundSpeed(body.speed) },
    ])
    // Mixing a single sound at 0 ms brings the sample to the same loudness as a voice-over; with
    // no sound the reply is a WAV without samples.
    return reply.type('audio/wav').send(wavOf(mixDialogue(sound ? [sound] : [], [0])))
  })

  const speakOnce = cloud.finishedWork.once('voiceover', (workspaceId, body: Passed<typeof scriptBody>) =>
    speakScript(cloud, workspaceId, body),
  )
  app.post('/voiceover/generate', { schema: { body: scriptBody } }, async ({ workspaceId, body }) => {
    // Comes ahead of the speaking, so that a throw here costs no work.
    checkFfmpeg(cloud)
    return { data: await speakOnce(workspaceId, body) }
  })

  const params = fields({ request: id })
  app.get('/finished-work/:request', { schema: { params } }, async ({ workspaceId, params }) => ({
    data: await cloud.finishedWork.answer(workspaceId, params.request),
  }))
}

const neutral = { key: 'neutral', label: 'Neutral', hint: 'As the voice speaks by itself.' }
const sampleText = 'This is how I sound. Give me your words, and I will read them for your film.'

async function speakScript(cloud: Cloud, workspaceId: string, body: Passed<typeof scriptBody>) {
  const { targetMs, fit, label } = body
  const lines = linesOf(body)
  const say = async (hurry: number) => {
    const texts = lines.map(({ spoken }) => ({ ...spoken, speed: spoken.speed * hurry }))
    const sounds = await voiceWork(cloud.voiceThread).speak(texts)
    // Measured from the samples themselves: 32,000 of them at 16,000 a second are 2,000 ms.
    const timed = lines.map(({ startMs, pauseAfterMs }, index) => ({
      spokenMs: ((sounds[index]?.length ?? 0) * 1000) / speechRate,
      startMs,
      pauseAfterMs,
    }))
    return { sounds, timed }
  }
  // The first round at normal pace is needed to learn how long the lines take. One line of 12 s
  // with a target of 10 s then gives a hurry of about 1.2, and no target, however short, gives
  // more than 1.3.
  let { sounds, timed } = await say(1)
  const hurry = fit === 'speed' && targetMs ? hurryToFit(timed, targetMs) : 1
  // Both are replaced together, so that the starts and durations below belong to the sounds that
  // are mixed.
  if (hurry > 1) ({ sounds, timed } = await say(hurry))

  const { startsMs } = lineStarts(timed)
  const mix = mixDialogue(sounds, startsMs)
  return inOwnFolder(join(tmpdir(), 'tovu-voiceover-'), async folder => {
    const wav = join(folder, 'voiceover.wav')
    // Only the user that runs the server may read or write it, as the system's temporary folder is
    // shared.
    await writeFile(wav, wavOf(mix), { mode: 0o600 })
    const displayName = `${label?.trim() || 'Voiceover'}.mp3`
    const place = placeFor(cloud, workspaceId, { folderPath: 'Voiceovers' })
    const kept = await keepSound(cloud, wav, { ...place, workspaceId, displayName })
    return {
      ...kept,
      durationMs: Math.round((mix.length * 1000) / speechRate),
      lines: lines.map((line, index) => ({
        text: line.text,
        startMs: Math.round(startsMs[index] ?? 0),
        durationMs: Math.round(timed[index]?.spokenMs ?? 0),
      })),
    }
  })
}

/** What there is to say, each line with its speaker's voice. */
function linesOf({ cast, script }: Passed<typeof scriptBody>) {
  const lines = script.flatMap(({ characterId, text, startMs, pauseAfterMs }) => {
    // Blank lines vanish with their start and pause, so the lines in the answer can be fewer than
    // those in the script and their indexes can differ.
    if (!text.trim()) return []
    // A line whose character is not in the cast is spoken by the first one.
    const speaker = cast.find(character => character.id === characterId) ?? cast[0]
    const voice = engineVoice(speaker?.voiceId ?? '') ?? unknownVoice(speaker?.voiceName ?? speaker?.voiceId)
    const spoken: SpokenText = { text: speakableText(text), voice, speed: soundSpeed(speaker?.speed) }
    // Text without a Latin letter or digit, such as “你好”, comes back empty and stops the whole
    // script.
    if (!spoken.text)
      throw new Refusal(422, `The voices of this computer speak English. They can’t read “${text}”.`)
    return [{ text, startMs, pauseAfterMs, spoken }]
  })
  if (lines.length === 0) throw new Refusal(422, 'The script says nothing yet.')
  return lines
}

/**
 * Missing, null and 0 all mean the voice's own pace, 1.
 */
const soundSpeed = (wanted: number | null | undefined) =>
  Math.max(speedRange.min, Math.min(speedRange.max, wanted || 1))

/**
 * Returning never lets it stand after ?? while the voice keeps its plain type.
 */
function unknownVoice(name: string | null | undefined): never {
  throw new Refusal(422, `This computer has no voice called “${name ?? ''}”. Choose one of its own.`)
}

function wavOf(samples: Int16Array): Buffer {
  // A view of the same memory; offset and length matter when the samples are part of a larger
  // buffer.
  const bytes = Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength)
  return Buffer.concat([wavHeader(speechRate, bytes.length), bytes])
}
