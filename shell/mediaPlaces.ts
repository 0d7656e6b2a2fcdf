import { homedir } from 'node:os'
import { resolve, sep } from 'node:path'

const systemFolders = [
  '/etc',
  '/private/etc',
  '/var',
  '/private/var',
  '/usr',
  '/bin',
  '/sbin',
  '/System',
  '/Library/Keychains',
  'C:\\Windows',
  'C:\\ProgramData',
]
const secretFolders = ['.ssh', '.aws', '.gnupg', '.config', `Library${sep}Keychains`]

export const isInside = (path: string, folder: string): boolean =>
  resolve(path).startsWith(withSeparator(resolve(folder)))

/** Places whose files are never taken from a drop or a named path, whatever their names say. */
export function isOffLimits(path: string, home = homedir()): boolean {
  const isAt = (place: string, folder: string) => place === folder || place.startsWith(folder + sep)
  const lower = path.toLowerCase()
  if (systemFolders.some(folder => isAt(lower, folder.toLowerCase()))) return true
  const homeFolder = withSeparator(home)
  return (
    path.startsWith(homeFolder) && secretFolders.some(folder => isAt(path.slice(homeFolder.length), folder))
  )
}

const withSeparator = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep)
