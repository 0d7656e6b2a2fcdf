/*
 * Sends timelines to a cloud of its own in each test and compares the captions and pauses that
 * come back with sounds whose layout is known. The recordings are real sentences, joined or
 * overlaid by FFmpeg with gaps and music placed at fixed times, so the expected times can be
 * worked out by hand. Some files reach the cloud as uploads, others through `localFile`, as
 * footage that is still only on the device. The tests run on Linux alone.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

/** Five sentences from an audiobook; on Debian they come with `pocketsphinx-testdata`. */
const spoken = '/usr/share/pocketsphinx/test/data/librivox'
const sentence = (number: number) => join(spoken, `sense_and_sensibility_01_austen_64kb-0${number}.wav`)
/** Only Debian has both; there `npm test` installs them, and a test that misses one fails. */
const canListen = process.platform === 'linux'

/**
 * "he might even have been amiable himself", said in 3.3 s, twice with 1.2 s before and between: first of silence, then
 * of nothing at all, as a busy computer leaves holes in what it records.
 */
function takeFile(folder: string): Buffer {
  // The delay writes 1.2 s of silent samples before the first sentence, which then ends at 1.2 +
  // 3.29 = 4.49 s. From there `asetpts` moves all timestamps on by 1.2 s, so the second gap has no
  // samples at all. A reader that ignores timestamps would place the second sentence 1.2 s too
  // early.
  const path = join(folder, 'take.webm')
  const filter = `[0]adelay=1200[a];[a][1]concat=n=2:v=0:a=1,asetpts='PTS+gte(T,4.49)*1.2/TB'`
  const inputs = [sentence(930), sentence(930)].flatMap(file => ['-i', file])
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-filter_complex', filter, '-c:a', 'libopus', path])
  return readFileSync(path)
}

test.skipIf(!canListen)('captions tell what the timeline plays, each word at its time', async () => {
  const cloud = await testCloud({ localFile: id => Promise.resolve(id === 'grant' ? sentence(880) : null) })
  const ada = await cloud.person('ada')
  const file = await ada.upload('take.webm', new Uint8Array(takeFile(cloud.folder)))
  const clip = { sourceType: 'file', orgFileId: file.id, startMs: 0, durationMs: 8900, volume: 1 }
  const captions = async (clips: object[], more = {}) =>
    (await ada.send('POST', '~/video-editor/captions', { clips, ...more })).body.data
  // Collects the start of each occurrence of a word, in the order of the answer.
  const timesOf = (answer: Awaited<ReturnType<typeof captions>>, word: string): number[] =>
    answer.words.flatMap((heard: { text: string; startMs: number }) =>
      heard.text === word ? [heard.startMs] : [],
    )

  // Where the words begin was read off the waveform.
  const whole = await captions([clip])
  expect(whole.segments[0].text).toMatch(/^he might even have been/)
  const [first = 0, second = 0] = timesOf(whole, 'might')
  // The distance between the two is held to 30 ms, much closer than the first time, because the
  // same recording is heard twice and an error in finding the onset should be the same in both. It
  // is 3290 ms of sentence plus 1200 ms of gap.
  expect(Math.abs(first - 1575)).toBeLessThan(150)
  expect(Math.abs(second - first - 4490)).toBeLessThan(30)

  // The trim skips the first sentence and starts at the gap, so "might" is again 1575 ms into what
  // plays. At speed 1.25 that takes 1260 ms, which puts it at 6260. The muted copy starts at 0;
  // were it heard, its own "might" would come first, near 1575.
  const trimmedAndFaster = { ...clip, startMs: 5000, inMs: 4490, durationMs: 3600, speed: 1.25 }
  const [faster = 0] = timesOf(await captions([trimmedAndFaster, { ...clip, muted: true }]), 'might')
  expect(Math.abs(faster - (5000 + 1575 / 1.25))).toBeLessThan(150)

  const onThisDevice = { ...clip, orgFileId: 'local:grant', startMs: 10_000, durationMs: 2990 }
  // The uploaded clip ends at 8900, before the range begins, so only the sentence from the device
  // may be heard. Its time must still be that of the timeline and not count from 9000.
  const range = { rangeStartMs: 9000, rangeEndMs: 13_000 }
  const part = await captions([clip, onThisDevice], range)
  expect(part.segments[0].text).toMatch(/^he was not/)
  expect(part.segments[0].startMs).toBeGreaterThanOrEqual(10_000)

  const { words: speech } = await captions([clip], { purpose: 'tidy' })
  // One entry for each sentence, as tidying gets whole stretches and no single words.
  expect(speech).toHaveLength(2)
  expect(speech[1].startMs - speech[0].endMs).toBeGreaterThan(1000)
})

/** Eight plucked notes a second over a beat, as loud as a voice. */
function songFile(folder: string): string {
  const path = join(folder, 'song.mp3')
  // The pitch changes eight times a second between 220 and 550 Hz in steps of 55: the first note
  // is 220, the second 220 + 55 * 3 = 385. `mod(t,0.125)` restarts each note, so that it is struck
  // and dies away.
  const pitch = '(220+55*mod(3*floor(8*t),7))'
  const tones = [1, 2, 3].map(harmonic => `sin(2*PI*${harmonic}*${pitch}*mod(t,0.125))/${harmonic}`)
  const notes = `0.3*(${tones.join('+')})*exp(-9*mod(t,0.125))`
  const drum = '0.4*sin(2*PI*70*mod(t,0.5))*exp(-9*mod(t,0.5))'
  const cymbal = '0.3*random(0)*exp(-25*mod(t,0.25))'
  const song = `aevalsrc='${notes}+${drum}+${cymbal}':d=10`
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', song, path])
  return path
}

test.skipIf(!canListen)('music changes neither the captions nor the pauses', async () => {
  // Filled in after the cloud has started, because the sounds are written to the cloud's folder;
  // `localFile` looks here at each call.
  const files: Record<string, string> = {}
  const cloud = await testCloud({ localFile: id => Promise.resolve(files[id] ?? null) })
  files.voice = join(cloud.folder, 'voice.webm')
  writeFileSync(files.voice, takeFile(cloud.folder))
  files.music = songFile(cloud.folder)
  files.film = join(cloud.folder, 'silent.mp4')
  // A picture without any sound track.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=size=64x64:duration=9', files.film])
  const ada = await cloud.person('ada')
  const listen = async (clips: object[], purpose?: 'tidy') =>
    (await ada.send('POST', '~/video-editor/captions', { clips, purpose })).body.data
  const voice = { orgFileId: 'local:voice', mimeType: 'audio/webm', startMs: 0, durationMs: 8900 }
  const music = { orgFileId: 'local:music', mimeType: 'audio/mpeg', startMs: 0, durationMs: 8900 }
  const film = { orgFileId: 'local:film', mimeType: 'video/mp4', startMs: 0, durationMs: 8900 }
  expect(await listen([voice, music])).toEqual(await listen([voice]))
  // The whole answers are compared, `unheard` included, so a film without sound must not be
  // reported as a recording that could not be read.
  expect(await listen([voice, music, film], 'tidy')).toEqual(await listen([voice], 'tidy'))
  expect(await listen([music])).toMatchObject({ segments: [], reason: 'No speech was found.' })

  // No file has this id, so the whole clip counts as possible speech: 9000 + 8900 = 17,900.
  const onItsWay = { ...voice, orgFileId: 'pending-take', startMs: 9000 }
  const { words, unheard } = await listen([voice, onItsWay], 'tidy')
  expect(words.at(-1)).toMatchObject({ startMs: 9000, endMs: 17_900 }) // it may be full of words
  expect(unheard).toContain('still being uploaded')
})

test.skipIf(!canListen)('a quiet talk is heard whole after loud music, also when it was cut', async () => {
  const files: Record<string, string> = { talk: sentence(920) }
  const cloud = await testCloud({ localFile: id => Promise.resolve(files[id] ?? null) })
  files.music = songFile(cloud.folder)
  const ada = await cloud.person('ada')
  const speechIn = async (clips: object[]) =>
    (await ada.send('POST', '~/video-editor/captions', { clips, purpose: 'tidy' })).body.data.words
  const opening = { orgFileId: 'local:music', startMs: 0, durationMs: 8000 }
  // At a twentieth of its volume the talk is far weaker than the song before it, which must not
  // set the measure for what counts as speech.
  const talk = { orgFileId: 'local:talk', startMs: 8000, durationMs: 6000, inMs: 0, volume: 0.05 }
  const alone = await speechIn([talk])
  expect(alone[0].startMs).toBeLessThan(8400)
  expect(await speechIn([opening, talk])).toEqual(alone)

  // The halves play the same sound as the uncut talk: 1080 + 4920 = 6000 ms, with the second
  // starting at 8000 + 1080 in the timeline and 1080 in the recording. The cut must not show in
  // the stretches.
  const halves = [
    { ...talk, durationMs: 1080 },
    { ...talk, startMs: 9080, inMs: 1080, durationMs: 4920 },
  ]
  expect(await speechIn([opening, ...halves])).toEqual(alone)
})

test.skipIf(!canListen)('nobody listens on for a person who has left, and the cloud can close', async () => {
  const cloud = await testCloud({ localFile: () => Promise.resolve(sentence(870)) })
  const { org, accessToken } = await cloud.person('ada')
  const clip = { orgFileId: 'local:long', startMs: 0, durationMs: 7000 }
  // Ten clips end to end make 70 s of speech, so that there is still work to break off.
  const clips = Array.from({ length: 10 }, (_, index) => ({ ...clip, startMs: 7000 * index }))
  const left = new AbortController()
  const asked = fetch(`${cloud.baseUrl}/organizations/${org}/video-editor/captions`, {
    method: 'POST',
    signal: left.signal,
    headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({ clips }),
  })
  const filesOfSpeech = () => readdirSync(join(cloud.folder, 'files/arriving'))
  // The work file shows that listening is under way; leaving before that would not test that
  // running work is stopped.
  await expect.poll(filesOfSpeech).toHaveLength(1)
  left.abort()
  await expect(asked).rejects.toThrow('abort')
  // The file has to go within 3 s of the person leaving.
  await expect.poll(filesOfSpeech, { timeout: 3000 }).toEqual([])
})
