import { readonly, shallowRef } from 'vue'
import { currentEditorShell } from './editorShell'
import { FilesApi } from './filesApi'

export interface WorkspaceStorageUsage {
  /** Of the workspace's cloud files, the recycle bin included. */
  usedBytes: number
  /** In units of 2^30 bytes; absent or null without a limit. */
  quotaGb?: number | null
  /** Of deleted files, kept for 30 days. */
  trashBytes?: number
  remainingBytes?: number | null
}

const usage = shallowRef<WorkspaceStorageUsage | null>(null)
let usageOf: string | null = null

/** How much of its cloud storage the workspace uses; one record for the page. */
export function useWorkspaceStorage() {
  return { usage: readonly(usage), refresh }
}

/** A failed reading keeps the last figures, but never those of another workspace. */
async function refresh(): Promise<void> {
  const orgId = currentEditorShell()?.connection.orgId
  if (!orgId) return
  if (orgId !== usageOf) usage.value = null
  usageOf = orgId
  const { data } = await FilesApi.getUsage(orgId)
  if (data && usageOf === orgId) usage.value = data as WorkspaceStorageUsage
}
