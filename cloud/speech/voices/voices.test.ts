/*
 * Voice-overs are asked for over the routes of a test cloud, and the answers are checked against
 * the sound itself: ffmpeg turns the returned file into samples, and the moments at which they
 * grow loud are compared with the reported times. The cloud of each such test is given the path of
 * a bundled voice thread, which has to be built before the first of them runs. The last two tests
 * need no engine; they call the functions for text and timing directly.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { bundle } from '../../../shell/testing/bundle'
import { testCloud } from '../../testing/testCloud'
import { hurryToFit, lineStarts } from './dialogue'
import { speakableText } from './speakableText'

/**
 * A script line names its speaker by this `id`, while `voiceId` is an id from the list of voices.
 */
const robert = { id: 'a', name: 'Narrator', voiceId: 'local:rms', voiceName: 'Robert', speed: 1 }
const sally = { id: 'b', name: 'Guide', voiceId: 'local:slt', voiceName: 'Sally', speed: 1 }

/** The speech engine can bring down a test's own process; the application, too, gives it a thread. */
const voiceThread = resolve('dist/voice-test/voiceThread.js')
// The cloud gets a path, not a module, so the built file must exist before a test asks for speech.
beforeAll(() => bundle(resolve('cloud/speech/voices/voiceThread.ts'), voiceThread, true))

/** The samples of a file of the workspace, at 16 kHz. */
function samplesOf(content: ArrayBuffer): Int16Array {
  // The folder is handed over for deletion before ffmpeg runs, so it goes away even when the
  // decoding fails.
  const folder = mkdtempSync(join(tmpdir(), 'tovu-heard-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const raw = join(folder, 'sound.raw')
  // Reads the sound from standard input, mixes it to one channel and writes bare 16-bit samples
  // without a header. At 16,000 a second, 16 samples are one millisecond, on which the sums below
  // rely.
  const args = ['-v', 'error', '-i', 'pipe:0', '-ac', '1', '-ar', '16000', '-f', 's16le', raw]
  execFileSync('ffmpeg', args, { input: Buffer.from(content) })
  const bytes = readFileSync(raw)
  // A Buffer may be a view into a larger block of memory. The slice copies just the bytes of the
  // file, so the samples begin at an even offset and nothing foreign is read along.
  return new Int16Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length))
}

/** When the sound begins after a silence of at least `gapMs`. */
function onsetsMs(samples: Int16Array, gapMs = 600): number[] {
  const onsets: number[] = []
  // Makes the first loud sample an onset, however early it comes.
  let lastHeard = -Infinity
  samples.forEach((sample, index) => {
    if (Math.abs(sample) < 500) return
    // With a gap of 600 ms, more than 9600 samples must lie between two loud ones. A first loud
    // sample at index 8000 gives 500 ms; the short pauses between words give nothing, as
    // `lastHeard` moves with each loud sample.
    if ((index - lastHeard) / 16 > gapMs) onsets.push(Math.round(index / 16))
    lastHeard = index
  })
  return onsets
}

test('two characters speak when the script wants them to, and the answer outlives who asked', async () => {
  const { baseUrl, person } = await testCloud({ voiceThread })
  const { send, org, accessToken } = await person('ann')
  // The second line has no words and is left out of the answer, which therefore holds two lines
  // for three.
  const script = [
    { id: '1', characterId: 'a', text: 'Don’t go into the café — stay here.', startMs: 500 },
    { id: '2', characterId: 'b', text: '' },
    { id: '3', characterId: 'b', text: 'All right, I will wait.', startMs: 5000 },
  ]
  const request = { cast: [robert, sally], script, targetMs: 10_000, fit: 'none', requestId: 'r1' }
  const { status, body } = await send('POST', '~/video-editor/voiceover/generate', request)
  expect(status).toBe(200)
  const { streamPath, durationMs, lines } = body.data
  expect(lines).toMatchObject([{ startMs: 500 }, { startMs: 5000 }])

  const headers = { authorization: `Bearer ${accessToken}` }
  const file = await fetch(baseUrl + streamPath, { headers })
  const samples = samplesOf(await file.arrayBuffer())
  expect(Math.abs(samples.length / 16 - durationMs)).toBeLessThan(60)
  // A missing onset counts as 0 and so fails the comparison with 500 or 5000.
  const [first = 0, second = 0] = onsetsMs(samples)
  expect(Math.abs(first - 500)).toBeLessThan(60)
  expect(Math.abs(second - 5000)).toBeLessThan(60)

  // The result is kept under the `requestId` of the request. An id that was not used gives 404, as
  // does r1 for another person; naming ann's organization outright gives bob a 403.
  expect((await send('GET', '~/video-editor/finished-work/r1')).body.data).toEqual(body.data)
  expect((await send('GET', '~/video-editor/finished-work/r2')).status).toBe(404)
  const stranger = await person('bob')
  expect((await stranger.send('GET', '~/video-editor/finished-work/r1')).status).toBe(404)
  expect((await stranger.send('GET', `/organizations/${org}/video-editor/finished-work/r1`)).status).toBe(403)
})

test('a script that is too long is hurried to fit, within what sounds natural', async () => {
  const { send } = await (await testCloud({ voiceThread })).person('ann')
  const text = 'We left the hut before sunrise, and for two hours nobody said a word.'
  const speak = async (fit: string, targetMs: number) => {
    const script = [{ id: '1', characterId: 'a', text }]
    const request = { cast: [robert], script, targetMs, fit }
    return (await send('POST', '~/video-editor/voiceover/generate', request)).body.data.durationMs as number
  }
  // With `none` the target of 1000 ms has no effect, so this is the natural length to measure the
  // others by.
  const usual = await speak('none', 1000)
  // 85% of the length takes a speed of about 1.18, which is below the 1.3 that the last test
  // expects as the limit.
  const wanted = Math.round(usual * 0.85)
  expect(await speak('speed', wanted)).toBeLessThanOrEqual(wanted * 1.02)
  const hurried = await speak('speed', 1000)
  // At 1.3 times the speed about 0.77 of the length remains, so 0.7 is passed only if the hurry
  // stops in time, though the target is missed.
  expect(hurried).toBeGreaterThan(usual * 0.7)
})

test('every listed voice speaks its sample, and others are refused by name', async () => {
  const { send } = await (await testCloud({ voiceThread })).person('ann')
  const { voices } = (await send('GET', '~/video-editor/voices')).body.data
  for (const { id } of voices) {
    const sample = await send('POST', '~/video-editor/voices/sample', {
      voiceId: id,
      mode: 'neutral',
      speed: 1.2,
    })
    expect(sample.headers.get('content-type')).toBe('audio/wav')
  }
  const cast = [{ ...robert, voiceId: 'xai:tobin', voiceName: 'Tobin' }]
  const script = [{ id: '1', characterId: 'a', text: 'Hello' }]
  const refused = await send('POST', '~/video-editor/voiceover/generate', { cast, script })
  // The refusal quotes `voiceName`, not the id, so the request has to carry both.
  expect(refused.body.error).toContain('no voice called “Tobin”')
  const russian = [{ id: '1', characterId: 'a', text: 'Привет' }]
  const unread = await send('POST', '~/video-editor/voiceover/generate', { cast: [robert], script: russian })
  expect(unread.body.error).toContain('speak English')
})

// Typographic signs become plain ones, and symbols become words. Text of nothing but punctuation
// becomes empty.
test.each([
  ['“Don’t” – he said…', '"Don\'t", he said.'],
  ['Zoë’s café & bar, €5', "Zoe's cafe and bar, 5 euros"],
  ['… — !', ''],
])('%s is read as %s', (text, read) => expect(speakableText(text)).toBe(read))

test('lines wait for their time and for each other', () => {
  const lines = [
    { spokenMs: 2000, startMs: 1000, pauseAfterMs: 500 },
    { spokenMs: 1000, startMs: 2000 },
  ]
  // The first line ends at 3000 and pauses until 3500, so the second can't begin at the 2000 it
  // asks for. It begins at 3500 and ends at 4500.
  expect(lineStarts(lines)).toEqual({ startsMs: [1000, 3500], endMs: 4500 })
  // A target equal to the natural end needs no hurry; one that can't be met gives the limit, not
  // an ever higher speed.
  expect(hurryToFit(lines, 4500)).toBe(1)
  expect(hurryToFit(lines, 0)).toBe(1.3)
})
