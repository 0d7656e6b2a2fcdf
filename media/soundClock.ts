/**
 * FFmpeg's filter that plays every sample at its time, though a device records a little more or less than it says: by up
 * to 1 % faster or slower, which nobody hears. It also fills holes, as a busy computer leaves them in recordings, and the
 * start of a sound that begins after its picture. "res" has it resample from the start, as it loses its place when it
 * begins later.
 */
export const toTheClock = (samplesPerSecond: number): string =>
  `aresample=${samplesPerSecond}:async=${samplesPerSecond / 100}:min_comp=0.005:flags=+res:first_pts=0`
