import type { RoleName } from '../stageContract'

/** Which clips the two places for media of a layer hold. */
export type MediaRoles = Record<RoleName, string | null>

/**
 * Gives a clip its place: the one it holds already, so that its element plays on, else the first. A second
 * clip, which comes in or comes next, takes the other place.
 */
export function assignMediaRoles(
  current: MediaRoles | undefined,
  clipId: string,
  incomingId: string | null,
): MediaRoles {
  const holdsB = current?.b === clipId && current.a !== clipId
  return holdsB ? { a: incomingId, b: clipId } : { a: clipId, b: incomingId }
}
