import type { ApiResponse } from '../apiResponse'
import type { LeaseHolder, ProjectConflict } from '../videoEditorRecords'
import type { SessionState } from './sessionState'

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
  return status === 409 && typeof body === 'object' && body !== null ? (body as ProjectConflict) : null
}

export function showConflict(state: SessionState, conflict: SaveConflict): void {
  state.saveState.value = 'error'
  if (conflict.code === 'lease_lost') {
    const deviceLabel = conflict.holder?.deviceLabel || 'Another device'
    state.takenOver.value = { deviceLabel, userName: conflict.holder?.userName ?? null }
    state.saveError.value = `${deviceLabel} took over this project`
  } else {
    const { serverHash, serverUpdatedAt } = conflict
    state.staleWrite.value = {
      serverHash: String(serverHash ?? ''),
      serverUpdatedAt: String(serverUpdatedAt ?? ''),
    }
    state.saveError.value = 'This project changed somewhere else while you were editing'
  }
}
