import { speechRate } from './speechRate'

/** Loudness that all voices are brought to, as the root of their mean square. */
const evenLevel = 3000
const loudest = 30_000

/** Lays spoken lines into one sound, all equally loud. */
export function mixDialogue(sounds: readonly Int16Array[], startsMs: readonly number[]): Int16Array {
  const firsts = startsMs.map(ms => Math.round((ms * speechRate) / 1000))
  const length = Math.max(0, ...sounds.map((sound, index) => (firsts[index] ?? 0) + sound.length))
  const mix = new Int16Array(length)
  sounds.forEach((sound, index) => {
    const gain = gainOf(sound)
    mix.set(
      sound.map(sample => sample * gain),
      firsts[index],
    )
  })
  return mix
}

function gainOf(sound: Int16Array): number {
  let power = 0
  let peak = 1
  for (const sample of sound) {
    power += sample ** 2
    peak = Math.max(peak, Math.abs(sample))
  }
  const level = Math.sqrt(power / sound.length)
  return level > 0 ? Math.min(evenLevel / level, loudest / peak) : 1
}
