import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, extname, join, parse } from 'node:path'
import { cutName } from '../media/fileNames'
import { saveAs } from '../platform/dialogs'
import type { FileType } from '../platform/types'

/** Asks where a file should go; null when cancelled. */
export type AskWhere = (dialog: {
  title?: string
  suggestedName: string
  types?: FileType[]
}) => Promise<string | null>

/** Where the last file went: those that follow, such as the further shapes of a video, mostly belong beside it. */
let lastFolder: string | null = null

export const askWhereToSave: AskWhere = async ({ title, suggestedName, types }) => {
  const folder = lastFolder && existsSync(lastFolder) ? lastFolder : downloadsFolder()
  const chosen = await saveAs({ title, suggestedPath: join(folder, plainFileName(suggestedName)), types })
  if (!chosen) return null
  lastFolder = dirname(chosen)
  const path = join(lastFolder, usableName(basename(chosen), extname(suggestedName)))
  // The dialog asked whether the file with the name as typed may be replaced, and no other.
  return path === chosen || !existsSync(path)
    ? path
    : askWhereToSave({ title, suggestedName: basename(path), types })
}

/** As typed, unless it is too long for the disk or lacks its ending, which a date or a version at its end is not. */
function usableName(typed: string, ending: string): string {
  const { name, ext } = /\.(?!\d+$)[a-z\d]{2,5}$/i.test(typed) ? parse(typed) : { name: typed, ext: ending }
  return cutName(name) + ext
}

export function plainFileName(suggested: string): string {
  const { name, ext } = parse(
    suggested
      .replace(/[\\/:]+/g, '-')
      .replace(/^\.+/, '')
      .trim(),
  )
  return cutName(name) + ext || 'download'
}

/** Linux desktops name this folder in the person's language. */
function downloadsFolder(): string {
  const home = homedir()
  try {
    const folders = readFileSync(join(home, '.config/user-dirs.dirs'), 'utf8')
    const named = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(folders)?.[1]
    if (named) return named.replace('$HOME', home)
  } catch {
    // Other systems have no such file.
  }
  return join(home, 'Downloads')
}
