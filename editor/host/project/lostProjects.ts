/*
 * Finds projects whose copy on this device outlived the cloud's and uploads them again. The list
 * comes from the device's vault, is narrowed to projects that already had a cloud id, and is then
 * checked against the cloud's answer. Restoring one reads its vault copy, creates a new project
 * from it and drops the old copy last.
 */
import type { UncleanProject } from '../../../bridge/durability'
import { currentEditorShell } from '../../services/editorShell'
import { createProject } from '../../services/project/cloudSave'
import { forgetFirstSave } from '../../services/project/firstSaves'
import { forgetVaultCopy, isDraftKey, readVaultCopy } from '../../services/project/projectVault'
import { documentOf } from '../../services/project/savedDocument'
import { VideoEditorApi } from '../../services/videoEditorApi'

/** Projects that this device keeps and the cloud lost, because it had to begin anew. */
export async function projectsLostByCloud(orgId: string): Promise<UncleanProject[]> {
  // Without a shell, without a vault or when reading it fails, the list is empty and the cloud is
  // not asked.
  const kept =
    (await currentEditorShell()
      ?.projectVault?.kept()
      .catch(() => [])) ?? []
  const projects = kept.filter(({ projectKey }) => !isDraftKey(projectKey))
  if (projects.length === 0) return []
  const asked = projects.map(({ projectKey: id, savedAtMs }) => ({ id, savedAtMs: Math.round(savedAtMs) }))
  const { data } = await VideoEditorApi.missingProjects(orgId, asked)
  // An answer without data counts as nothing missing, so a failed question offers no project for
  // restoring.
  return projects.filter(({ projectKey }) => data?.missing.includes(projectKey))
}

/** Gives a kept project a new file in the cloud. Null, or why it stays on this device alone. */
export async function bringBack(
  orgId: string,
  { projectKey, projectName }: UncleanProject,
): Promise<string | null> {
  const copy = await readVaultCopy(projectKey)
  if (!copy) return 'This device holds no readable copy of it.'
  const { composition, mediaRefs } = copy.payload
  const document = documentOf(() => ({ composition, mediaRefs }))
  if (!document) return 'This device’s copy of it is empty.'
  const outcome = await createProject(orgId, document, {
    draftKey: projectKey,
    body: {
      projectName,
      folderId: null,
      visibility: 'org_only',
      exportSettings: {},
      source: null,
      adoptFileIds: [],
    },
    fallbackFolder: async () => null,
  })
  // Leaving here keeps the vault copy, so a failed attempt can be repeated.
  if (!('saved' in outcome)) return 'error' in outcome ? outcome.error : 'It changed meanwhile.'
  forgetFirstSave(projectKey)
  await forgetVaultCopy(projectKey)
  return null
}
