import type { EditorComposition } from '../../model/types'

/** The cloud's side of a project. */
export interface CloudCopy {
  composition: EditorComposition | null
  hash: string | null
  updatedAt: string | null
}

/** Two copies of the open project, of which a person has to choose one. */
export interface CopyChoice {
  verdict: 'local-ahead' | 'diverged'
  savedAtMs: number
  /** This device's copy; null when it is the one that the editor shows. */
  held: EditorComposition | null
  /** This device's newest copy was damaged; the one before it is offered. */
  isRevision?: boolean
  cloud: CloudCopy
}

/** Who took a project over. */
export interface TakenOver {
  deviceLabel: string
  userName: string | null
}

/** Whether this window may save the open project, and what has to be settled before it may. */
export type SaveRight =
  | { is: 'saving' }
  /** The vault may hold newer work than the editor shows: neither it nor the cloud is written. */
  | { is: 'held'; choice: CopyChoice | null }
  /** Another device has the project; edits go to the vault alone. */
  | { is: 'lost'; to: TakenOver }
  /** The cloud's copy may have moved on, and is compared first; edits go to the vault alone. */
  | { is: 'stale'; choice: CopyChoice | null }
  /** It was deleted elsewhere; edits go to the vault alone until a person keeps it as a new project. */
  | { is: 'gone' }
