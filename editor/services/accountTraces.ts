import { useEditorAuth } from './accountSession'
import { currentEditorShell } from './editorShell'
import { editorStorage } from './storage'
import { forgetResultsOf } from './project/awaitedResults'
import { changeEntries, journalEntries, type UploadJournalEntry } from './project/journal/uploadJournal'
import { forgetKeptProjectsOf } from './project/keptProjects'
import { markOf } from './project/keptKeys'

/** Lists that name the person's projects and files. */
const listKeys = [
  'tovu-mallo-library-cache',
  'tovu-mallo-deletions-v1',
  'tovu-mallo-unanswered-uploads-v1',
  'tovu-mallo-unfinished-uploads-v1',
  'tovu-upload-sessions-v1',
]

/** For the signed-in person. Call the answer once their account is gone: it removes what this device keeps of them. */
export function findAccountTraces(): () => Promise<void> {
  const { organizations, user } = useEditorAuth()
  const workspaces = organizations.value.map(({ id }) => id)
  const person = user.value?.email
  const isOwed = (entry: UploadJournalEntry) =>
    entry.person ? entry.person === markOf(person ?? '') : workspaces.includes(entry.orgId)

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
    for (const key of listKeys) editorStorage().set(key, '')
  }
}
