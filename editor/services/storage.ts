import { currentEditorShell, type KeyValueStorage } from './editorShell'

/** The page's own: what is set here holds for this installation, whoever is signed in. */
export const pageStorage: KeyValueStorage = {
  get(key) {
    try {
      return window.localStorage.getItem(key)
    } catch {
      return null // private windows may refuse any access
    }
  },
  set(key, value) {
    try {
      if (value) window.localStorage.setItem(key, value)
      else window.localStorage.removeItem(key)
    } catch {
      // a setting that can't be kept still holds for this page
    }
  },
}

/** The host's storage, or the page's own where the host has none. Ask anew each time. */
export function editorStorage(): KeyValueStorage {
  return currentEditorShell()?.storage ?? pageStorage
}

/** What is kept as JSON under a key; null for nothing, and for what is damaged. */
export function storedJson(storage: KeyValueStorage | null | undefined, key: string): unknown {
  try {
    return JSON.parse(storage?.get(key) || 'null')
  } catch {
    return null
  }
}
