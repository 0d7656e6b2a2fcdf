import { open, rm } from 'node:fs/promises'
import { moveFile } from '../media/moveFile'

/** Puts a complete new file in the place of an old one; a crash or a full disk leaves the old one whole. */
export async function replaceFile(path: string, content: string | Uint8Array, mode = 0o666): Promise<void> {
  const unfinished = `${path}.tmp`
  try {
    await writeDurably(unfinished, content, mode)
    await moveFile(unfinished, path)
  } catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}

/** Answers only when the content is on the disk, not just in the system's memory. */
export async function writeDurably(path: string, content: string | Uint8Array, mode = 0o666): Promise<void> {
  const file = await open(path, 'w', mode)
  try {
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
}
