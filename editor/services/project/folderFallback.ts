import { inTime } from '../inTime'

type FindFolder = (orgId: string) => Promise<string | null>

const none: FindFolder = async () => null
let folders = { home: none, fallback: none }

/** The library knows where projects lie, and where one goes whose own folder is gone. */
export function registerFolders(home: FindFolder, fallback: FindFolder): void {
  folders = { home, fallback }
}

/** Nobody waits long for it: a project can begin without a folder. */
const patienceMs = 2000
export const homeFolder: FindFolder = orgId =>
  inTime(
    folders.home(orgId).catch(() => null),
    patienceMs,
  )
export const fallbackFolder: FindFolder = orgId => folders.fallback(orgId).catch(() => null)
