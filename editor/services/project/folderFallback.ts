type FolderFallback = (orgId: string) => Promise<string | null>

let registered: FolderFallback | null = null

/** The library knows where a project goes whose own folder is gone. */
export function registerFolderFallback(fallback: FolderFallback): void {
  registered = fallback
}

export async function fallbackFolder(orgId: string): Promise<string | null> {
  try {
    return (await registered?.(orgId)) ?? null
  } catch {
    return null
  }
}
