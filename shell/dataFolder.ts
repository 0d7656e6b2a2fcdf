import { mkdir, rm, statfs, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** With less, the browser and the local cloud fail in ways that nobody understands. */
export const leastFreeBytes = 32 * 1024 * 1024

/** Makes the folder of everything the application keeps. Refuses with what to do when nothing could be kept there. */
export async function prepareDataFolder(folder: string, freeBytes = freeBytesOf): Promise<void> {
  const probe = join(folder, `writable-${process.pid}`)
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(probe, 'x')
    await rm(probe)
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException
    if (isDiskFull(error)) throw diskFull(folder)
    if (['EACCES', 'EPERM', 'EROFS', 'ENOENT'].includes(code))
      throw new Error(
        `It may not write to its folder ${folder}. Give yourself the right to, or start it with TOVU_DATA_DIR set to another folder.`,
        { cause: error },
      )
    throw new Error(`Its folder ${folder} can’t be used: ${message}`, { cause: error })
  }
  if ((await freeBytes(folder).catch(() => Infinity)) < leastFreeBytes) throw diskFull(folder)
}

export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && (error.code === 'ENOSPC' || error.code === 'EDQUOT')

const diskFull = (folder: string) =>
  new Error(`The disk that holds ${folder} is full. Free some space, then start Tovu-Mallo again.`)

export async function freeBytesOf(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize
}
