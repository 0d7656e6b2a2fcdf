import { rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

const patienceMs = 1000
/** What Windows answers while a virus scanner or an indexer has a new file open. */
const heldForNow = ['EPERM', 'EACCES', 'EBUSY']

/** Gives a file its new name. On Windows it may have to wait a moment until others have looked into the file. */
export async function moveFile(from: string, to: string): Promise<void> {
  const givesUpAtMs = performance.now() + patienceMs
  for (let waitMs = 10; ; waitMs *= 2) {
    try {
      return await rename(from, to)
    } catch (error) {
      const isHeld = heldForNow.includes((error as NodeJS.ErrnoException).code ?? '')
      if (process.platform !== 'win32' || !isHeld || performance.now() + waitMs > givesUpAtMs) throw error
      await sleep(waitMs)
    }
  }
}
