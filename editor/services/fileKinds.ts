/*
 * Sorts files into kinds by MIME type and by the extension of their name, and words their sizes
 * for display. Most checks reduce the name with `fileExtension` and look the result up in a set or
 * map; the image, video and audio sets are filled once, when the module loads, from the shared
 * table of formats. Project files are matched on the whole name instead. Nothing here reads a
 * file's content.
 */
import { extensionsFor } from '../../media/formats'

const imageExtensions = new Set(extensionsFor('browsed', 'image'))
const videoExtensions = new Set(extensionsFor('browsed', 'video'))
const audioExtensions = new Set(extensionsFor('browsed', 'audio'))

// prettier-ignore
export const CODE_FILE_EXTENSIONS: ReadonlySet<string> = new Set([
  'ts', 'tsx', 'js', 'jsx', 'vue', 'py', 'rb', 'go', 'rs', 'java', 'c', 'cpp', 'h', 'cs', 'php', 'swift', 'kt',
  'sh', 'bash', 'sql', 'scss', 'css', 'less', 'sass',
])
/**
 * Compound names count through their last part: "archive.tar.gz" is found as "gz".
 */
export const ARCHIVE_FILE_EXTENSIONS: ReadonlySet<string> = new Set([
  'zip',
  'rar',
  'tar',
  'gz',
  '7z',
  'bz2',
  'xz',
])

/** The highlighting language of a code preview, by file extension. */
// prettier-ignore
export const CODE_LANGUAGES: ReadonlyMap<string, string> = new Map([
  ['ts', 'typescript'], ['tsx', 'tsx'], ['js', 'javascript'], ['jsx', 'jsx'], ['vue', 'vue'],
  ['py', 'python'], ['rb', 'ruby'], ['go', 'go'], ['rs', 'rust'], ['java', 'java'],
  ['c', 'c'], ['cpp', 'cpp'], ['h', 'c'], ['cs', 'csharp'], ['php', 'php'], ['swift', 'swift'], ['kt', 'kotlin'],
  ['sh', 'bash'], ['bash', 'bash'], ['sql', 'sql'],
  ['scss', 'scss'], ['css', 'css'], ['less', 'less'], ['sass', 'sass'],
  ['json', 'json'], ['xml', 'xml'], ['html', 'html'], ['htm', 'html'], ['yaml', 'yaml'], ['yml', 'yaml'],
  ['toml', 'toml'], ['md', 'markdown'], ['mdx', 'mdx'],
  ['txt', 'plaintext'], ['log', 'plaintext'], ['csv', 'csv'], ['ini', 'ini'], ['env', 'ini'],
])

/** In lower case and without the dot; empty when the name has none. */
export function fileExtension(name: string): string {
  // The group can't contain a dot and must reach the end of the name, so earlier dots are passed
  // over. Lower case matters because the sets and maps hold lower-case keys.
  return /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
}

/**
 * `start` must be in lower case, as only the type is lowered. A missing type gives false, which
 * lets the callers go on to the name.
 */
const hasType = (mimeType: string | null | undefined, start: string) =>
  mimeType?.toLowerCase().startsWith(start) ?? false

/**
 * Type and name are alternatives, and neither overrules the other: "clip.mp4" sent as
 * application/octet-stream is still a video by its name.
 */
export const isImageFile = (name: string, mimeType?: string | null) =>
  hasType(mimeType, 'image/') || imageExtensions.has(fileExtension(name))
export const isVideoFile = (name: string, mimeType?: string | null) =>
  hasType(mimeType, 'video/') || videoExtensions.has(fileExtension(name))
export const isAudioFile = (name: string, mimeType?: string | null) =>
  hasType(mimeType, 'audio/') || audioExtensions.has(fileExtension(name))
export const isPdfFile = (name: string, mimeType?: string | null) =>
  mimeType?.toLowerCase() === 'application/pdf' || fileExtension(name) === 'pdf'
export const isCodeFile = (name: string) => CODE_FILE_EXTENSIONS.has(fileExtension(name))
export const isArchiveFile = (name: string) => ARCHIVE_FILE_EXTENSIONS.has(fileExtension(name))
export const isTdocFile = (name: string) => /\.tdoc$/i.test(name)

/**
 * Both functions below share this pattern. It must stay without the `g` flag, or `test` would
 * remember its position between calls and give changing answers for the same name.
 */
const projectExtension = /\.(tmvx|tvpx)$/i
export const isProjectFile = (name: string) => projectExtension.test(name)
export const stripProjectExtension = (name: string) => name.replace(projectExtension, '')

/**
 * The map knows more than `CODE_FILE_EXTENSIONS`: "a.json" has a language here though `isCodeFile`
 * says no.
 */
export const codeLanguage = (name: string) => CODE_LANGUAGES.get(fileExtension(name)) ?? 'plaintext'

/** Pictures that the page can't show and the cloud renders as JPEG. */
export const isHeicMime = (mimeType?: string | null) =>
  ['image/heic', 'image/heif', 'image/heic-sequence'].includes(mimeType?.toLowerCase() ?? '')

/** False for the API's protected streams, which are fetched with the session's headers first. */
export const isPublicFileUrl = (url?: string | null) => Boolean(url) && !url?.includes('/files/stream/')

/** "512 B", "1.3 KB", "20.0 MB"; empty for nothing. */
export function formatFileSize(bytes?: number | null): string {
  // Zero, null and undefined all end here.
  if (!bytes) return ''
  if (bytes < 1024) return `${bytes} B`
  // GB is the largest unit, so 2048 GB stays "2048.0 GB".
  const [size, unit] =
    bytes < 1024 ** 2
      ? [bytes / 1024, 'KB']
      : bytes < 1024 ** 3
        ? [bytes / 1024 ** 2, 'MB']
        : [bytes / 1024 ** 3, 'GB']
  return `${(Math.round(size * 10) / 10).toFixed(1)} ${unit}`
}
