/** The voices that the speech engine of this computer brings, the clearest first. All speak English. */
export const voices = [
  {
    id: 'local:rms',
    name: 'Robert',
    gender: 'masculine',
    accent: 'American',
    tone: ['clear', 'calm'],
  },
  {
    id: 'local:slt',
    name: 'Sally',
    gender: 'feminine',
    accent: 'American',
    tone: ['bright', 'friendly'],
  },
  {
    id: 'local:awb',
    name: 'Alan',
    gender: 'masculine',
    accent: 'Scottish',
    tone: ['soft', 'dry'],
  },
  {
    id: 'local:kal16',
    name: 'Karl',
    gender: 'masculine',
    accent: 'American',
    tone: ['robotic', 'even'],
  },
].map(voice => ({ ...voice, provider: 'local', language: 'en', supportsMode: false }))

export const speedRange = { min: 0.5, max: 2 }

/** What the engine calls a voice; null for one that it doesn't have. */
export function engineVoice(id: string): string | null {
  return voices.some(voice => voice.id === id) ? id.slice('local:'.length) : null
}
