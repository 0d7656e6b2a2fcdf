import { useEditorAuth } from './accountSession'
import { currentEditorShell } from './editorShell'
import { editorStorage } from './storage'
import { forgetResultsOf } from './project/awaitedResults'
import { changeEntries, journalEntries, type UploadJournalEntry } from './project/journal/uploadJournal'
import { forgetKeptProjectsOf } from './project/keptProjects'
import { isMarkedFor, markOf } from './project/keptKeys'
import { StoredList } from './project/storedList'

/** Lists of projects and files, in which everybody's stand together. */
const listKeys = [
  'tovu-mallo-deletions-v1',
  'tovu-mallo-unanswered-uploads-v1',
  'tovu-mallo-unfinished-uploads-v1',
  'tovu-upload-sessions-v1',
]

/** Each list tells in one of these ways whose a record is. */
interface Trace {
  /** A project's key. */
  fileId?: string
  orgId?: string
  /** The account and the workspace. */
  owner?: string
}

/** For the signed-in person. Call the answer once their account is gone: it removes what this device keeps of them. */
export function findAccountTraces(): () => Promise<void> {
  const { organizations, user } = useEditorAuth()
  const workspaces = organizations.value.map(({ id }) => id)
  const { email: person = '', id } = user.value ?? {}
  const isOwed = (entry: UploadJournalEntry) =>
    entry.person ? entry.person === markOf(person) : workspaces.includes(entry.orgId)
  const isTheirs = ({ fileId = '', orgId = '', owner = '' }: Trace) =>
    isMarkedFor(fileId, person) || workspaces.includes(orgId) || owner.startsWith(`${id} `)

  return async () => {
    if (person) {
      await forgetKeptProjectsOf(person)
      forgetResultsOf(person)
      await currentEditorShell()
        ?.forgetLocalRenders?.(markOf(person))
        .catch(() => undefined)
    }
    for (const { relPath } of journalEntries().filter(isOwed))
      await currentEditorShell()
        ?.releaseStash?.(relPath)
        .catch(() => undefined)
    changeEntries(entry => (isOwed(entry) ? null : entry))
    for (const key of listKeys) {
      const list = new StoredList<Trace>(key, (trace): trace is Trace => Boolean(trace))
      list.write(list.read().filter(trace => !isTheirs(trace)))
    }
    editorStorage().set('tovu-mallo-library-cache', '') // others' folders are only listed anew
  }
}
