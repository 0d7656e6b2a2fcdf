import { type ChildProcess, spawn } from 'node:child_process'
import { readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { availableParallelism, constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { isInstalled } from '../media/isInstalled'
import { inOwnFolder } from './inOwnFolder'
import type { Stretch } from './speechStretches'

export interface HeardWord {
  text: string
  startMs: number
  endMs: number
}

const program = 'pocketsphinx_batch'

/** Looked for each time, so that it works as soon as it is installed. */
export const hasRecogniser = () => isInstalled(program)

/** The words that are spoken in parts of a sound, with times from its start. Parts are shared out between processes. */
export async function recogniseWords(
  samples: Int16Array,
  parts: readonly Stretch[],
  signal: AbortSignal,
  /** Where its files lie meanwhile. */
  workFolder: string,
  /** Hears which share of the parts is done. */
  onShare: (share: number) => void,
): Promise<HeardWord[]> {
  let done = 0
  const onPart = () => onShare(++done / parts.length)
  return inOwnFolder(join(workFolder, 'speech-'), async folder => {
    await writeFile(join(folder, 'speech.raw'), samples, { mode: 0o600 })
    const shares = shared(parts, availableParallelism())
    const heard = await Promise.all(
      shares.map(async (share, index) => {
        const lines = share.map(({ from, to }) => `speech ${from} ${to} ${from}\n`)
        await writeFile(join(folder, `${index}.parts`), lines.join(''))
        await runEngine(folder, String(index), signal, onPart)
        return readFile(join(folder, `${index}.words`), 'utf8')
      }),
    )
    return heard.flatMap(text => text.split('\n').flatMap(wordsInLine)).sort((a, b) => a.startMs - b.startMs)
  })
}

/** As many shares of about the same length as there are processors, the longest part first. */
function shared(parts: readonly Stretch[], count: number): Stretch[][] {
  const shares = Array.from({ length: Math.min(count, parts.length) }, () => ({
    length: 0,
    parts: [] as Stretch[],
  }))
  for (const part of parts.toSorted((a, b) => b.to - b.from - (a.to - a.from))) {
    const least = shares.reduce((a, b) => (b.length < a.length ? b : a))
    least.parts.push(part)
    least.length += part.to - part.from
  }
  return shares.map(share => share.parts)
}

function runEngine(folder: string, name: string, signal: AbortSignal, onPart: () => void): Promise<void> {
  const model = join(
    dirname(createRequire(import.meta.url).resolve('pocketsphinx-stt/package.json')),
    'pocketsphinx-stt/pocketsphinx/share/pocketsphinx/model/en-us',
  )
  const args = [
    ...['-hmm', join(model, 'en-us'), '-lm', join(model, 'en-us.lm.bin')],
    ...['-dict', join(model, 'cmudict-en-us.dict')],
    ...['-adcin', 'yes', '-cepdir', folder, '-cepext', '.raw', '-ctl', join(folder, `${name}.parts`)],
    ...['-hypseg', join(folder, `${name}.words`)],
    // Dropped silence would shift the times of all words after it.
    ...['-remove_silence', 'no'],
    // Two thirds of the work for the same words.
    ...['-maxhmmpf', '3000', '-maxwpf', '5', '-topn', '2'],
  ]
  return new Promise((resolve, fail) => {
    const child: ChildProcess = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe'], signal })
    if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL) // the editor comes first
    let lastLine = ''
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      for (const _ of text.matchAll(/\d: [\d.]+ seconds speech/g)) onPart()
      lastLine = text.trimEnd().split('\n').at(-1) || lastLine
    })
    child.once('error', error => fail(signal.aborted ? signal.reason : error))
    child.once('exit', code =>
      code === 0 ? resolve() : fail(new Error(`Speech recognition ended with ${code}: ${lastLine}`)),
    )
  })
}

/** Each line tells where its part begins, then frame, two scores and a word again and again, and the last frame. */
function wordsInLine(line: string): HeardWord[] {
  const [part = '', scores = ''] = line.split(/ S \S+ T \S+ A \S+ L \S+ /)
  const tokens = scores.split(' ')
  const words: HeardWord[] = []
  for (let at = 0; at + 4 < tokens.length; at += 4) {
    const text = tokens[at + 3]?.replace(/\(\d+\)$/, '') ?? ''
    if (!/^[a-z']/.test(text)) continue // silence and noises
    const msAt = (place: number) => 10 * (Number(part) + Number(tokens[place]))
    words.push({ text: text.replace(/^i(?=$|')/, 'I'), startMs: msAt(at), endMs: msAt(at + 4) })
  }
  return words
}
