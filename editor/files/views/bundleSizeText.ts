const MIB = 1024 ** 2
const GIB = 1024 ** 3

/** The size of a video project with its media: coarser than a file's, since it only grows by footage. */
export function bundleSizeText(bytes: number | null | undefined): string {
  if (!bytes) return 'Video project'
  if (bytes < MIB) return `${Math.round(bytes / 1024)} KB`
  return bytes < GIB ? `${(bytes / MIB).toFixed(1)} MB` : `${(bytes / GIB).toFixed(2)} GB`
}
