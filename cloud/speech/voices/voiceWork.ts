import type { CleanedSound, CleanUp } from '../cleanUpSound'
import { inThread } from '../../inThread'
import type { SpokenText } from './speak'

/** Work with sound that would hold up everybody else's requests. */
interface VoiceWork {
  speak(texts: readonly SpokenText[]): Promise<Int16Array[]>
  cleanUpSound(cleanUp: CleanUp): Promise<CleanedSound>
}

export type VoiceTask =
  { name: 'speak'; given: readonly SpokenText[] } | { name: 'cleanUpSound'; given: CleanUp }

/** Each task gets a thread that runs `program`; without one the work is done here. */
export function voiceWork(program: string | undefined): VoiceWork {
  if (!program) {
    return {
      // Not imported above: Node warns of WASI, which the speech engine needs, as soon as it is loaded.
      speak: async given => (await import('./speak')).speak(given),
      cleanUpSound: async given => (await import('../cleanUpSound')).cleanUpSound(given),
    }
  }
  return {
    speak: given => inThread(program, { name: 'speak', given } satisfies VoiceTask),
    cleanUpSound: given => inThread(program, { name: 'cleanUpSound', given } satisfies VoiceTask),
  }
}
