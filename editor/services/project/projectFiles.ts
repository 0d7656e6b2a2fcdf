import { stripProjectExtension } from '../fileKinds'

export const PROJECT_EXTENSION = '.tmvx'

export function projectNameOf(fileName: string): string {
  return stripProjectExtension(fileName) || 'Untitled video'
}

/** The extension a project file has, so that a rename never converts it. */
export function projectExtensionOf(fileName: string | undefined): string {
  return fileName?.toLowerCase().endsWith('.tvpx') ? '.tvpx' : PROJECT_EXTENSION
}

/** A media file's name without its last extension. */
export function withoutExtension(fileName: string): string {
  return fileName.replace(/(?<=.)\.[^.]+$/, '')
}
