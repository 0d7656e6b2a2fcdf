import { currentEditorShell } from './editorShell'

const storageKey = 'tovu-mallo-client-id'
let held: string | null = null

/** Names this installation in project saves, edit leases and realtime messages. */
export function getClientId(): string {
  held ??= storedId() ?? newId()
  return held
}

function storedId(): string | null {
  try {
    return currentEditorShell()?.storage?.get(storageKey) || null
  } catch {
    return null
  }
}

function newId(): string {
  const id = `mallo-${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`
  try {
    currentEditorShell()?.storage?.set(storageKey, id)
  } catch {
    // still good for the life of this page
  }
  return id
}
