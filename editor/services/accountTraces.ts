import { useEditorAuth } from './accountSession'
import { currentEditorShell } from './editorShell'
import { isProjectFile } from './fileKinds'
import { FilesApi, OrgScopeType } from './filesApi'
import { editorStorage } from './storage'
import { changeEntries, journalEntries } from './project/journal/uploadJournal'
import { forgetVaultCopy } from './project/projectVault'

/** Lists that name the person's projects and files. */
const listKeys = ['tovu-mallo-library-cache', 'tovu-mallo-unanswered-uploads-v1', 'tovu-upload-sessions-v1']

/**
 * Finds what this device keeps for the signed-in person, while the cloud still answers them. Call the result once
 * their account is gone: it removes those copies.
 */
export async function findAccountTraces(): Promise<() => Promise<void>> {
  const workspaces = useEditorAuth().organizations.value.map(({ id }) => id)
  const listings = await Promise.all(
    workspaces.map(id => FilesApi.list(id, { scope: OrgScopeType.ORG, recursive: true })),
  )
  const projects = listings
    .flatMap(({ data }) => data?.files ?? [])
    .filter(({ displayName }) => isProjectFile(displayName))
  const isOwed = ({ orgId }: { orgId: string }) => workspaces.includes(orgId)

  return async () => {
    for (const { id } of projects) await forgetVaultCopy(id)
    for (const { relPath } of journalEntries().filter(isOwed))
      await currentEditorShell()
        ?.releaseStash?.(relPath)
        .catch(() => undefined)
    changeEntries(entry => (isOwed(entry) ? null : entry))
    for (const key of listKeys) editorStorage().set(key, '')
  }
}
