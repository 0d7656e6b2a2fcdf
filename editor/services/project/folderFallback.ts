type FindFolder = (orgId: string) => Promise<string | null>

const none: FindFolder = async () => null
let folders = { home: none, fallback: none }

/** The library knows where projects lie, and where one goes whose own folder is gone. */
export function registerFolders(home: FindFolder, fallback: FindFolder): void {
  folders = { home, fallback }
}

export const homeFolder: FindFolder = orgId => folders.home(orgId).catch(() => null)
export const fallbackFolder: FindFolder = orgId => folders.fallback(orgId).catch(() => null)
