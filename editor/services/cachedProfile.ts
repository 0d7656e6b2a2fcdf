import { currentEditorShell, type AccountUser } from './editorShell'
import { storedJson } from './storage'

const storageKey = 'tovu-mallo-profile'

/** The last known profile, so that the home screen can greet before the server answers. */
export function loadCachedProfile(): AccountUser | null {
  return storedJson(currentEditorShell()?.storage, storageKey) as AccountUser | null
}

export function saveCachedProfile(profile: AccountUser): void {
  currentEditorShell()?.storage?.set(storageKey, JSON.stringify(profile))
}

/** The next person at this computer is not told who was here. */
export const forgetCachedProfile = (): void => currentEditorShell()?.storage?.set(storageKey, '')
