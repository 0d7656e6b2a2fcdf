import { cutName } from '../../media/fileNames'

/** Makes any text a part of a file name. */
export function safeName(raw: string | null | undefined): string {
  const name = (raw || 'video')
    .replace(/[^\p{L}\p{N}_. -]+/gu, '_')
    .replace(/\.{2,}/g, '_')
    .trim()
  return cutName(name, 120) || 'video'
}

/** Names that a job folder uses for its parts, which a finished file must not take. */
const partNames = /^(audio|joined|manifest|(chunk|part|src|lut)-.*)$/i

/** The finished file's name without its extension. */
export function outputBase(outputName: string): string {
  const name = safeName(outputName)
  return partNames.test(name) ? `_${name}` : name
}
