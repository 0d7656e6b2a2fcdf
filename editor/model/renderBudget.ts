const PIXELS = { uhd: 3840 * 2160, qhd: 2560 * 1440, hd: 1920 * 1080, sd: 1280 * 720 }

/** Bits per second for a picture size; one slightly below a format counts as that format. */
export function videoBitrateFor(width: number, height: number, quality?: string): number {
  const reaches = (pixels: number) => width * height >= 0.8 * pixels
  const base = reaches(PIXELS.uhd)
    ? 45_000_000
    : reaches(PIXELS.qhd)
      ? 20_000_000
      : reaches(PIXELS.hd)
        ? 12_000_000
        : reaches(PIXELS.sd)
          ? 6_000_000
          : 3_000_000
  return Math.round(base * (quality === 'high' ? 1.5 : quality === 'low' ? 0.6 : 1))
}

/** What this machine can spend on a render, with ordinary values where the browser keeps silent. */
export function machineProfile(): { memoryMiB: number; vcpus: number } {
  const { deviceMemory = 8, hardwareConcurrency }: Navigator & { deviceMemory?: number } = navigator
  return { memoryMiB: Math.max(2048, deviceMemory * 1024), vcpus: Math.max(1, hardwareConcurrency || 4) }
}
