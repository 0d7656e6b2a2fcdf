/*
 * Reads an answer's 409 body once for two questions, what a person must settle and who holds the
 * project, and words a holder for display.
 */
import type { ApiResponse } from '../apiResponse'
import type { LeaseHolder, ProjectConflict } from '../videoEditorRecords'
import type { TakenOver } from './saveRight'

/** A refusal that a person has to settle: someone else edits the project, or has changed it. */
export type SaveConflict = Exclude<ProjectConflict, { code: 'project_held' }>

export function conflictIn(answer: ApiResponse): SaveConflict | null {
  const body = conflictBody(answer)
  return body?.code === 'lease_lost' || body?.code === 'stale_write' ? body : null
}

export function holderIn(answer: ApiResponse): LeaseHolder | null {
  const body = conflictBody(answer)
  return body?.code === 'project_held' ? (body.holder ?? null) : null
}

function conflictBody({ status, body }: ApiResponse): ProjectConflict | null {
  // The cast checks no field: callers compare `code`, so an unknown one ends as null.
  return status === 409 && typeof body === 'object' && body !== null ? (body as ProjectConflict) : null
}

export function takenOverBy(holder: Partial<LeaseHolder> | null | undefined): TakenOver {
  // An empty label is replaced too; an empty user name stays, since `??` replaces only null and
  // undefined.
  return { deviceLabel: holder?.deviceLabel || 'Another device', userName: holder?.userName ?? null }
}
