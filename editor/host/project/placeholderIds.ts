import type { SaveSnapshot } from '../../model/types'

/** A whole text value; a key of the same form is followed by a colon. */
const placeholder = /"((?:pending-|local:)[\w-]+)"(?!\s*:)/g

/** Puts the real file ids of finished uploads in the place of their placeholders, wherever those stand. */
export function resolvePlaceholderIds(
  snapshot: SaveSnapshot,
  realIdFor: (placeholderId: string) => string | undefined,
): SaveSnapshot {
  const json = JSON.stringify(snapshot)
  const resolved = json.replace(placeholder, (value, id: string) => {
    const realId = realIdFor(id)
    return realId ? JSON.stringify(realId) : value
  })
  return resolved === json ? snapshot : (JSON.parse(resolved) as SaveSnapshot)
}
