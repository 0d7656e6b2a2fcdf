/*
 * Answers what the captions screens ask about a timeline, with the sound worked through on this
 * computer. The clips of a request are split into pieces, mixed to samples and searched for
 * stretches of speech; a request to tidy gets those stretches back, while others go on through
 * word recognition to caption lines. Inside this path times count from the start of the requested
 * range, which is added back before the answer leaves. One abort signal runs through mixing,
 * listening and recognition, and a map by workspace carries progress from the running request to
 * the route that reports it.
 */
import type { Cloud } from '../cloud'
import { findFile } from '../files/records'
import { Refusal } from '../refusal'
import { type App, fields, listOf, oneOf, type Shape, text } from '../shapes'
import { captionLines } from './captionLines'
import { heardPieces, payloadClip, type HeardPiece } from './heardPieces'
import { listenForVoices } from './listening'
import { hasRecogniser, recogniseWords } from './recogniser'
import { partsToRecognise, type Stretch } from './speechStretches'
import { spokenSound } from './spokenSound'
import { mixTimeline } from './timelineSound'
import { fromTheirOnsets } from './wordOnsets'

/**
 * Fastify's own limit of 1 MiB would turn away long timelines, as a request may list 100,000
 * clips.
 */
const largestRequest = 64 * 1024 ** 2
const time: Shape<number> = { type: 'number', minimum: 0, maximum: 24 * 3_600_000 }

/** What this cloud can do with speech, for screens that say so before any work is done. */
const abilities = () => ({
  /** What has to be installed first. */
  missing: hasRecogniser() ? null : 'pocketsphinx',
  spokenLanguages: ['en'],
  translations: [] as string[],
  findsFillers: false,
  isDraft: true,
})

const notRead = 'Some recordings weren’t heard: they are missing, damaged or still being uploaded.'

/**
 * Optional fields may also come as null, which is why the handler falls back with `??`. Without a
 * purpose the request is for captions.
 */
const body = fields(
  { clips: listOf(payloadClip, 100_000) },
  { rangeStartMs: time, rangeEndMs: time, purpose: oneOf('tidy') },
)

/** Captions and pauses, found on this computer. */
export function captionRoutes(app: App, cloud: Cloud): void {
  app.get('/captions/abilities', () => ({ data: abilities() }))

  /** How far each workspace's latest captions are, from 0 to 1. */
  const shares = new Map<string, number>()
  // 0 stands both for work that has just begun and for no work at all.
  app.get('/captions/progress', ({ workspaceId }) => ({ data: { share: shares.get(workspaceId) ?? 0 } }))

  app.post('/captions', { bodyLimit: largestRequest, schema: { body } }, async (request, reply) => {
    const { clips, rangeStartMs, rangeEndMs, purpose } = request.body
    const isTidy = purpose === 'tidy'
    // FFmpeg is needed either way, the recogniser for captions alone, so pauses can be found
    // without pocketsphinx.
    if (!cloud.ffmpeg.isPresent) throw missingProgram('FFmpeg')
    if (!isTidy && !hasRecogniser()) throw missingProgram('pocketsphinx')

    const left = new AbortController()
    // The response also closes after a complete answer; by then the work is done and the abort
    // stops nothing.
    reply.raw.once('close', () => left.abort(new Refusal(400, 'The request broke off.'))) // nobody waits any more
    const { signal } = left
    // The 0 covers an empty list of clips, for which the maximum would be -Infinity. A range that
    // reaches past the last clip is cut there: with clips up to 12,990 and a `rangeEndMs` of
    // 13,000, it ends at 12,990.
    const endMs = Math.max(0, ...clips.map(clip => clip.startMs + clip.durationMs))
    const range = { startMs: rangeStartMs ?? 0, endMs: Math.min(endMs, rangeEndMs ?? endMs) }
    const unread: HeardPiece[] = []
    const mixing = {
      ffmpeg: cloud.ffmpeg.program,
      pathOf: (fileId: string) => pathOf(cloud, request.workspaceId, fileId),
      onUnread: (piece: HeardPiece) => void unread.push(piece),
      signal,
    }
    // Handed to `spokenSound` instead of being called here, so whatever pieces it is given, they
    // are mixed over the same range and end with the same signal.
    const listenTo = async (pieces: HeardPiece[], recordings: Stretch[]) => {
      const samples = await mixTimeline(pieces, range, mixing)
      const activity = await listenForVoices(samples, recordings, cloud.listeningThread, signal)
      return { samples, activity }
    }
    const { samples, activity, stretches } = await spokenSound(
      clips.flatMap(heardPieces),
      range.startMs,
      listenTo,
    )
    const analysed = {
      analyzedStartMs: range.startMs,
      analyzedEndMs: range.endMs,
      language: 'en',
      unheard: unread.length > 0 ? notRead : undefined,
    }
    // Silence is an ordinary answer with empty lists, not an error. Unread recordings take
    // precedence as the reason, since speech may be in them.
    if (stretches.length === 0) {
      return {
        data: { ...analysed, words: [], segments: [], reason: analysed.unheard ?? 'No speech was found.' },
      }
    }
    if (isTidy) {
      const words = stretchWords(stretches, unread, range.startMs)
      const reason = 'Filler words can’t be found on this computer.'
      return { data: { ...analysed, words, segments: [], reason } }
    }
    const parts = partsToRecognise(stretches, activity)
    // The share is removed on success, failure and abort alike, or the progress route would go on
    // reporting work that has ended.
    const heard = await recogniseWords(samples, parts, signal, cloud.blobs.workFolder, share =>
      shares.set(request.workspaceId, share),
    ).finally(() => shares.delete(request.workspaceId))
    const words = fromTheirOnsets(heard, stretches).map(({ text, startMs, endMs }) => ({
      text,
      startMs: range.startMs + startMs,
      endMs: range.startMs + endMs,
    }))
    // The end of the range keeps the last line from lingering beyond it.
    return { data: { ...analysed, words, segments: captionLines(words, range.endMs) } }
  })

  const translation = fields({ targetLanguages: listOf(fields({ code: text(), label: text() })) })
  app.post('/captions/translate', { bodyLimit: largestRequest, schema: { body: translation } }, request => {
    const names = request.body.targetLanguages.map(({ label }) => label).join(', ')
    const sentence = `Captions can’t be translated on this computer (${names}). That needs Tovu Cloud.`
    throw new Refusal(501, sentence, { code: 'not_available_locally' })
  })
}

/**
 * Whole stretches of speech stand in for their words: what lies between them is a pause. What nobody could listen to
 * may be speech as well.
 */
function stretchWords(stretches: readonly Stretch[], unread: readonly HeardPiece[], startMs: number) {
  // Stretches count in steps of 10 ms from the start of the range: with a start of 9000, one from
  // 120 to 450 becomes 10,200 to 13,500. Unread pieces already have timeline times, so nothing is
  // added to theirs.
  const spoken = stretches.map(({ from, to }) => ({ startMs: startMs + 10 * from, endMs: startMs + 10 * to }))
  const unheard = unread.map(piece => ({ startMs: piece.startMs, endMs: piece.startMs + piece.durationMs }))
  return [...spoken, ...unheard].map(times => ({ ...times, text: 'speech', filler: false }))
}

const missingProgram = (name: string) =>
  new Refusal(501, `Listening to speech needs ${name}, which is not installed on this computer.`, {
    code: 'not_available_locally',
  })

/** Footage may be in the workspace or, still, only on this device. */
function pathOf(cloud: Cloud, workspaceId: string, fileId: string): Promise<string | null> {
  // `local:grant` asks the launcher for `grant`, `music:` is cut off before the lookup, and an id
  // without either prefix is looked up whole. A file that isn't found gives null.
  const [, kind, id = ''] = /^(local|music):(.*)$/.exec(fileId) ?? []
  if (kind === 'local') return cloud.localFile(id)
  const file = findFile(cloud, workspaceId, kind ? id : fileId)
  return Promise.resolve(file ? cloud.blobs.pathOf(file.blob) : null)
}
