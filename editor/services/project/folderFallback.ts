type FolderFallback = (orgId: string) => Promise<string | null>

let registered: FolderFallback | null = null

let libraryFolder: FolderFallback = async () => null

/** The library knows where projects lie, and where one goes whose own folder is gone. */
export function registerFolders(home: FolderFallback, fallback: FolderFallback): void {
  libraryFolder = home
  registered = fallback
}

export const homeFolder = (orgId: string): Promise<string | null> => libraryFolder(orgId).catch(() => null)

export async function fallbackFolder(orgId: string): Promise<string | null> {
  try {
    return (await registered?.(orgId)) ?? null
  } catch {
    return null
  }
}
