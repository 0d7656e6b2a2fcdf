/*
 * Picks the picture, the color and the short text of a file's icon. Two maps from extension to
 * value are built once, when the module loads, and the lookups fall back to a plain kind or a grey
 * for what isn't listed. Only the kind also looks at the MIME type, so picture and color of one
 * file can come from different sources.
 */
import { extensionsFor } from '../../../media/formats'
import { fileExtension } from '../../services/fileKinds'

/**
 * Joined with spaces because byExtension splits its lists there.
 */
const images = extensionsFor('browsed', 'image').join(' ')
const films = extensionsFor('browsed', 'video').join(' ')
const sounds = extensionsFor('browsed', 'audio').join(' ')

type FileKind =
  | 'image'
  | 'video'
  | 'audio'
  | 'lines'
  | 'video-project'
  | 'grid'
  | 'presentation'
  | 'code'
  | 'config'
  | 'archive'
  | 'design'
  | 'database'
  | 'font'
  | 'generic'

const kinds = byExtension<FileKind>({
  'video-project': 'tvpx',
  lines: 'doc docx tdoc pdf txt log md mdx rtf odt',
  grid: 'xls xlsx csv',
  presentation: 'ppt pptx',
  code: 'ts tsx js jsx vue html htm css scss less sass py rb go rs java c cpp h cs php swift kt sh bash',
  config: 'json yaml yml toml xml ini env lock',
  image: images,
  video: films,
  audio: sounds,
  archive: 'zip rar tar gz 7z',
  design: 'psd ai xd figma sketch',
  database: 'sql',
  font: 'ttf otf woff woff2 eot',
})

const colors = byExtension({
  '#4285F4': 'doc docx tdoc',
  '#7C4DFF': 'tvpx md mdx',
  '#EA4335': 'pdf',
  '#34A853': 'xls xlsx csv',
  '#FF6D00': 'ppt pptx',
  '#3178C6': 'ts tsx',
  '#F0DB4F': 'js jsx',
  '#42B883': 'vue',
  '#E44D26': 'html htm',
  '#663399': 'css scss less sass',
  '#3776AB': 'py',
  '#00ADD8': 'go',
  '#CC342D': 'rb',
  '#DEA584': 'rs',
  '#ED8B00': 'java',
  '#00599C': 'c cpp h',
  '#239120': 'cs',
  '#777BB4': 'php',
  '#F05138': 'swift',
  '#7F52FF': 'kt',
  '#4EAA25': 'sh bash',
  '#336791': 'sql',
  '#26A69A': 'json yaml yml toml xml',
  '#607D8B': 'ini env lock ttf otf woff woff2 eot',
  '#E53935': films,
  '#E91E63': sounds,
  '#29B6F6': images,
  '#8D6E63': 'zip rar tar gz 7z',
  '#78909C': 'txt log',
  '#31A8FF': 'psd',
  '#FF9A00': 'ai',
  '#FF61F6': 'xd',
  '#A259FF': 'figma sketch',
})

/**
 * An extension of five characters such as woff2 still fits; sketch, with six, gives no text.
 */
const LONGEST_BADGE = 5

/** Which picture stands for a file; its type knows better than its name. */
export function fileKind(fileName: string, mimeType?: string | null): FileKind {
  const type = mimeType?.toLowerCase() ?? ''
  const [family] = type.split('/', 1)
  // The slash is required, since a bare "video" would also split into the family "video".
  if (type.includes('/') && (family === 'image' || family === 'video' || family === 'audio')) return family
  // A PDF is known by its type even when its name ends otherwise.
  if (type === 'application/pdf') return 'lines'
  return kinds.get(fileExtension(fileName)) ?? 'generic'
}

export const fileColor = (fileName: string) => colors.get(fileExtension(fileName)) ?? '#90A4AE'

/** The extension in capitals; empty where it is too long to stand on the icon. */
export function fileBadge(fileName: string): string {
  const extension = fileExtension(fileName)
  return extension.length <= LONGEST_BADGE ? extension.toUpperCase() : ''
}

/**
 * Turns the lists round: grid with "xls csv" becomes xls to grid and csv to grid. Should an
 * extension stand in two lists, the later one wins.
 */
function byExtension<Value extends string>(lists: Partial<Record<Value, string>>): Map<string, Value> {
  const entries = Object.entries(lists) as [Value, string][]
  return new Map(entries.flatMap(([value, list]) => list.split(' ').map(extension => [extension, value])))
}
