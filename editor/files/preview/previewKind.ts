/*
 * Derives from a file's name how it is previewed, which icon it gets and what its info line says;
 * the type helps only with pictures. The lower-case ending from `previewExtension` is looked up in
 * sets that are built once, when the module loads. Where an ending is in several sets, the order
 * of the checks decides. Nothing here reads a file or keeps state.
 */
import { extensionsFor } from '../../../media/formats'
import type { FileManagerFile } from '../fileRecords'

/**
 * The three limits are in bytes and are only declared here; callers compare file sizes with them.
 */
export const MAX_TEXT_PREVIEW_BYTES = 1024 ** 2
export const MAX_IMAGE_PREVIEW_BYTES = 20 * 1024 ** 2
export const MAX_MEDIA_PREVIEW_BYTES = 200 * 1024 ** 2

/**
 * Words must be parted by single spaces: two in a row would add an empty string, which is what
 * `previewExtension` gives for a name without an ending.
 */
const list = (text: string): ReadonlySet<string> => new Set(text.split(' '))

/** The cloud makes a preview of these. */
export const SERVER_PREVIEW_EXTENSIONS = list('docx xlsx xls csv tsv zip')
export const TEXT_PREVIEW_EXTENSIONS = list(
  'txt log json csv xml html htm yaml yml toml ini env ts tsx js jsx vue py rb go rs java c cpp h cs php swift kt sh bash sql scss css less',
)
const images = new Set(extensionsFor('browsed', 'image'))
const videos = new Set(extensionsFor('browsed', 'video'))
const audios = new Set(extensionsFor('browsed', 'audio'))
const archives = list('zip rar tar gz 7z')

/** Letters, digits and underscores at the very end of the name; a "c++" is none. */
export const previewExtension = (fileName: string) => /\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''

type PreviewKind = 'image' | 'pdf' | 'video' | 'audio' | 'markdown' | 'text' | 'other'

/** How the page itself can show a file. Only pictures are also known by their type. */
export function previewKind({
  fileName,
  fileType,
}: Pick<FileManagerFile, 'fileName' | 'fileType'>): PreviewKind {
  const extension = previewExtension(fileName)
  // An image type outweighs the name, so 'scan.pdf' of type 'image/png' is an image.
  if (fileType?.toLowerCase().startsWith('image/') || images.has(extension)) return 'image'
  if (extension === 'pdf') return 'pdf'
  if (videos.has(extension)) return 'video'
  if (audios.has(extension)) return 'audio'
  if (extension === 'md') return 'markdown'
  // A 'csv' is in both this list and the cloud's, so it can have a text view and a cloud preview.
  return TEXT_PREVIEW_EXTENSIONS.has(extension) ? 'text' : 'other'
}

interface KindIcon {
  icon: string
  color: string
}

const muted = 'var(--tv-text-muted)'
/**
 * Consulted before the sets, which is how 'json' gets its own icon although it is also a text
 * extension.
 */
const office: Record<string, KindIcon> = {
  pdf: { icon: 'mdi-file-pdf-box', color: 'var(--tv-danger-ink)' },
  doc: { icon: 'mdi-file-word-outline', color: 'var(--tv-primary-ink)' },
  docx: { icon: 'mdi-file-word-outline', color: 'var(--tv-primary-ink)' },
  xls: { icon: 'mdi-file-excel-outline', color: 'var(--tv-success-ink)' },
  xlsx: { icon: 'mdi-file-excel-outline', color: 'var(--tv-success-ink)' },
  ppt: { icon: 'mdi-file-powerpoint-outline', color: 'var(--tv-warning-ink)' },
  pptx: { icon: 'mdi-file-powerpoint-outline', color: 'var(--tv-warning-ink)' },
  json: { icon: 'mdi-code-json', color: 'var(--tv-primary-ink)' },
  md: { icon: 'mdi-language-markdown-outline', color: muted },
}

/**
 * Goes by the name alone: a picture without an extension gets the plain file icon, though
 * `previewKind` calls it an image.
 */
export function kindIcon(fileName: string): KindIcon {
  const extension = previewExtension(fileName)
  const known = office[extension]
  if (known) return known
  if (images.has(extension)) return { icon: 'mdi-file-image-outline', color: muted }
  if (videos.has(extension)) return { icon: 'mdi-file-video-outline', color: muted }
  if (audios.has(extension)) return { icon: 'mdi-file-music-outline', color: muted }
  if (archives.has(extension)) return { icon: 'mdi-archive-outline', color: muted }
  if (TEXT_PREVIEW_EXTENSIONS.has(extension)) return { icon: 'mdi-file-code-outline', color: muted }
  return { icon: 'mdi-file-outline', color: muted }
}

/** "PDF · 1.2 MB". */
export function infoLine({ fileName, fileSize }: Pick<FileManagerFile, 'fileName' | 'fileSize'>): string {
  // Empty parts go together with their separator: 'a.pdf' of unknown size gives just "PDF", and a
  // name without an extension just the size.
  return [previewExtension(fileName).toUpperCase(), sizeText(fileSize ?? 0)].filter(Boolean).join(' · ')
}

function sizeText(bytes: number): string {
  if (!bytes) return ''
  if (bytes < 1024) return `${bytes} B`
  // 1536 bytes give "1.5 KB". Megabytes are the last step, so 3 GB read "3072.0 MB".
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** A picture without an extension gets one from its type, or no program would know it. */
export function downloadName({ fileName, fileType }: Pick<FileManagerFile, 'fileName' | 'fileType'>): string {
  // The subtype is kept as written: 'photo' of type 'image/jpeg' is saved as 'photo.jpeg'.
  const subtype = /^image\/(.+)$/i.exec(fileType ?? '')?.[1]
  return subtype && !previewExtension(fileName) ? `${fileName}.${subtype}` : fileName
}
