/**
 * - offered: stands in the dialog for media, and is taken from a drop
 * - browsed: shown as its kind among a workspace's files
 * - written: an assistant may ask for an output of this kind
 */
type Use = 'offered' | 'browsed' | 'written'

/** The media formats that every room knows, by the ending of their files' names. */
const formats: Readonly<Record<string, readonly [mimeType: string, ...uses: Use[]]>> = {
  mp4: ['video/mp4', 'offered', 'browsed', 'written'],
  mov: ['video/quicktime', 'offered', 'browsed', 'written'],
  webm: ['video/webm', 'offered', 'browsed', 'written'],
  m4v: ['video/x-m4v', 'offered', 'written'],
  mkv: ['video/x-matroska', 'offered', 'browsed', 'written'],
  avi: ['video/x-msvideo', 'offered', 'browsed'],

  gif: ['image/gif', 'offered', 'browsed', 'written'],
  png: ['image/png', 'offered', 'browsed', 'written'],
  jpg: ['image/jpeg', 'offered', 'browsed', 'written'],
  jpeg: ['image/jpeg', 'offered', 'browsed', 'written'],
  webp: ['image/webp', 'offered', 'browsed'],
  heic: ['image/heic', 'offered'],
  heif: ['image/heif', 'offered'],
  avif: ['image/avif', 'offered'],
  bmp: ['image/bmp', 'offered', 'browsed'],
  svg: ['image/svg+xml', 'browsed'],
  ico: ['image/x-icon', 'browsed'],

  mp3: ['audio/mpeg', 'offered', 'browsed', 'written'],
  wav: ['audio/wav', 'offered', 'browsed', 'written'],
  m4a: ['audio/mp4', 'offered', 'written'],
  aac: ['audio/aac', 'offered', 'browsed'],
  flac: ['audio/flac', 'offered', 'browsed'],
  ogg: ['audio/ogg', 'offered', 'browsed'],
  oga: ['audio/ogg'],
  opus: ['audio/ogg'],
  aif: ['audio/aiff'],
  aiff: ['audio/aiff'],
  caf: ['audio/x-caf'],
  wma: ['audio/x-ms-wma'],
}

export type MediaKind = 'video' | 'audio' | 'image'

/** The extensions that serve a use, of all media or of one kind. */
export function extensionsFor(use: Use, kind?: MediaKind): string[] {
  return Object.entries(formats).flatMap(([extension, [mimeType, ...uses]]) =>
    uses.includes(use) && (!kind || mimeType.startsWith(`${kind}/`)) ? [extension] : [],
  )
}

export function mimeTypeByName(name: string): string {
  const extension = /[^.]*$/.exec(name)?.[0].toLowerCase() ?? ''
  return (Object.hasOwn(formats, extension) && formats[extension]?.[0]) || 'application/octet-stream'
}
