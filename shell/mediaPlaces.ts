/*
 * Judges by the text of a path whether it lies inside a folder, or in a system or secret place
 * from which nothing is taken.
 */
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

/**
 * The added separator keeps `/a/bc` from counting as inside `/a/b`; a folder is not inside itself.
 */
export const isInside = (path: string, folder: string): boolean =>
  resolve(path).startsWith(withSeparator(resolve(folder)))

/** Places whose files are never taken from a drop or a named path, whatever their names say. */
export function isOffLimits(path: string, home = homedir()): boolean {
  const isAt = (place: string, folder: string) => place === folder || place.startsWith(folder + sep)
  const homeFolder = withSeparator(home)
  const isAtHome = path.startsWith(homeFolder)
  // Some systems keep people's homes below /var.
  const holdsHome = (folder: string) => isAt(home.toLowerCase(), folder)
  // With the home `/var/home/ann`, files below it pass although `/var` is listed, while
  // `/var/log/x` stays off limits. Letter case is ignored here.
  const isTheSystems = systemFolders
    .map(folder => folder.toLowerCase())
    .some(folder => isAt(path.toLowerCase(), folder) && !(isAtHome && holdsHome(folder)))
  return (
    isTheSystems || (isAtHome && secretFolders.some(folder => isAt(path.slice(homeFolder.length), folder)))
  )
}

const withSeparator = (folder: string) => (folder.endsWith(sep) ? folder : folder + sep)
