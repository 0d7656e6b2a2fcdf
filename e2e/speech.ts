import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { temporaryFolder } from './app'

/** "He might even have been made amiable himself", from an audiobook; Debian's `pocketsphinx-testdata` brings it. */
const sentence = '/usr/share/pocketsphinx/test/data/librivox/sense_and_sensibility_01_austen_64kb-0930.wav'
/** Only Debian has both; there `npm test` installs them, and a test that misses one fails. */
export const canListen = process.platform === 'linux'
/** What is recognised of it without fail. */
export const opening = 'he might even have been'

/** The sentence after two seconds of silence, some times over. */
export async function speech(name: string, times: number): Promise<string> {
  const file = join(await temporaryFolder(), name)
  const filter = `adelay=2000,aloop=${times - 1}:${Math.round(5.29 * 16_000)}`
  const picture = name.endsWith('.mp4') ? ['-f', 'lavfi', '-i', 'color=0x205080:size=640x360:rate=30'] : []
  execFileSync('ffmpeg', ['-v', 'error', '-i', sentence, ...picture, '-af', filter, '-shortest', file])
  return file
}
