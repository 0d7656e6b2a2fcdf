/*
 * Times how long the cloud takes to work through ten minutes of speech, once to find the pauses
 * and once to write captions. The speech is joined from recorded sentences into one film in a
 * temporary folder. A local cloud is then started with a listening thread and a lookup that
 * answers with that film, so nothing has to be uploaded. Both requests name the same clip and run
 * one after the other.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Bench, Figure } from './bench'
import { type Send, withCloud } from './cloud'

export const benches: Bench[] = [{ name: 'captions: listen to 10 minutes of speech', run: listen }]

/** Sentences from an audiobook, as Debian's `pocketsphinx-testdata` brings them. */
const spoken = '/usr/share/pocketsphinx/test/data/librivox'
const minutes = 10

async function listen(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-speech-bench-'))
  const film = join(folder, 'speech.m4a')
  try {
    makeSpeech(film)
    // The lookup ignores which file is asked for, so the made-up id in the clip below leads to the
    // film.
    return await withCloud(measure, {
      listeningThread: resolve('dist/node/listeningThread.js'),
      localFile: () => Promise.resolve(film),
    })
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** All sentences again and again, with a pause after each. */
function makeSpeech(film: string): void {
  const sentences = readdirSync(spoken).filter(name => name.endsWith('.wav'))
  const inputs = sentences.flatMap(name => ['-i', join(spoken, name)])
  const padded = sentences.map((_, index) => `[${index}]apad=pad_dur=0.8[s${index}]`).join(';')
  const joined = sentences.map((_, index) => `[s${index}]`).join('')
  // Two sentences would give
  // "[0]apad=pad_dur=0.8[s0];[1]apad=pad_dur=0.8[s1];[s0][s1]concat=n=2:v=0:a=1,aloop=-1:2e9". The
  // loop never ends by itself, so the -t of 600 s is what stops FFmpeg.
  const filter = `${padded};${joined}concat=n=${sentences.length}:v=0:a=1,aloop=-1:2e9`
  const length = ['-t', String(60 * minutes)]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-filter_complex', filter, ...length, film])
}

async function measure(send: Send): Promise<Figure[]> {
  const clip = { orgFileId: 'local:speech', startMs: 0, durationMs: 60_000 * minutes }
  // The fields of the request are merged beside the clip, so an empty object asks for plain
  // captions. A refused request throws in send and yields no figure.
  const seconds = async (request: object): Promise<number> => {
    const start = performance.now()
    await send('/video-editor/captions', { clips: [clip], ...request })
    return (performance.now() - start) / 1000
  }
  return [
    {
      name: `find the pauses in ${minutes} min`,
      value: await seconds({ purpose: 'tidy' }),
      unit: 's',
      budget: 10,
    },
    { name: `write captions for ${minutes} min`, value: await seconds({}), unit: 's', budget: 60 },
  ]
}
