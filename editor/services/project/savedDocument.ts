import type { SaveSnapshot } from '../../model/types'
import { compositionHash } from './compositionHash'

/** One state of the project, written out once for the vault, the cloud and the comparisons. */
export interface SavedDocument {
  snapshot: SaveSnapshot
  json: string
  /** Stands in the text, so that what is added to this copy never counts for another one. */
  copyId: string
  hash: string
}

/** Answers the project as it is at the moment of the call. */
export type PayloadGetter = () => SaveSnapshot

/** Null when the editor is gone and had nothing to give: an empty document must never replace a project. */
export function documentOf(payload: PayloadGetter): SavedDocument | null {
  const snapshot = payload()
  if (Object.keys(snapshot.composition).length === 0) return null
  const copyId = crypto.randomUUID()
  const json = JSON.stringify({ copyId, ...snapshot })
  return { snapshot, json, copyId, hash: compositionHash(snapshot.composition) }
}
