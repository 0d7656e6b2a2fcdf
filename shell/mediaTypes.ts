/*
 * Looks up media types by file extension. The dialog list, the media check and the type lookup all
 * read one table, so a new entry reaches all three; its keys need the dot and lower case.
 */
import { extname } from 'node:path'

const mediaTypes = new Map(
  Object.entries({
    '.mp4': 'video/mp4',
    '.mov': 'video/quicktime',
    '.m4v': 'video/x-m4v',
    '.webm': 'video/webm',
    '.mkv': 'video/x-matroska',
    '.avi': 'video/x-msvideo',
    '.mp3': 'audio/mpeg',
    '.m4a': 'audio/mp4',
    '.wav': 'audio/wav',
    '.aac': 'audio/aac',
    '.flac': 'audio/flac',
    '.ogg': 'audio/ogg',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.png': 'image/png',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.heic': 'image/heic',
    '.heif': 'image/heif',
    '.avif': 'image/avif',
    '.bmp': 'image/bmp',
  }),
)

/** Without the dots, for file dialogs. */
export const mediaExtensions = [...mediaTypes.keys()].map(extension => extension.slice(1))

/**
 * Only the last extension counts: `Clip.MOV` is media, `clip.mov.part` is not.
 */
export const isMediaFile = (path: string): boolean => mediaTypes.has(extname(path).toLowerCase())

/**
 * Unknown extensions get the general type for plain bytes.
 */
export const mimeFor = (path: string): string =>
  mediaTypes.get(extname(path).toLowerCase()) ?? 'application/octet-stream'
