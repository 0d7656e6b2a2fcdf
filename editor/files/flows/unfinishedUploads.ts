import { wasFirstPage } from '../../services/project/pageLocks'
import { StoredList } from '../../services/project/storedList'

/** An upload that began, and whose person doesn't know yet that it failed or was cut off. */
export interface UnfinishedUpload {
  id: string
  /** Whose it is, and in which workspace. */
  owner: string
  fileName: string
  errorMessage: string
}

const stored = new StoredList('tovu-mallo-unfinished-uploads-v1', isUnfinished)
const cutOff = 'Tovu-Mallo was closed before all of it had arrived.'

export function noteUnfinished(upload: Omit<UnfinishedUpload, 'errorMessage'>, errorMessage = cutOff): void {
  const { id, owner, fileName } = upload
  stored.write([...others(id), { id, owner, fileName, errorMessage }])
}

export function forgetUnfinished(id: string): void {
  stored.write(others(id))
}

/** What the last run of the application left; other windows still see to their own. */
export async function leftUnfinished(): Promise<readonly UnfinishedUpload[]> {
  const left = stored.read()
  return (await wasFirstPage()) ? left : []
}

const others = (id: string) => stored.read().filter(upload => upload.id !== id)

function isUnfinished(value: Partial<UnfinishedUpload>): value is UnfinishedUpload {
  return [value.id, value.owner, value.fileName, value.errorMessage].every(text => typeof text === 'string')
}
