/** Mixes channels evenly into one. */
export function toMono(channels: readonly ArrayLike<number>[], length: number): Float32Array {
  const mono = new Float32Array(length)
  // Every channel counts in full, even a short one. Without channels the loop never runs and
  // silence remains.
  const share = 1 / channels.length
  for (const channel of channels) {
    const shared = Math.min(length, channel.length)
    for (let i = 0; i < shared; i++) mono[i] = (mono[i] ?? 0) + (channel[i] ?? 0) * share
  }
  return mono
}
