import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/** Whether a program is there, at its own path or, by its name, on the PATH. */
export function isInstalled(program: string): boolean {
  const folders = isAbsolute(program) ? [''] : (process.env.PATH ?? '').split(delimiter)
  return folders.some(folder => ['', '.exe'].some(end => existsSync(join(folder, program + end))))
}
