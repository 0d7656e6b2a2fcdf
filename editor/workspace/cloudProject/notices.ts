import { editorStorage } from '../../services/storage'

/** What a workspace's people have seen of cloud projects; the workspace's id ends each key. */
export const CLOUD_INTRO_SEEN = 'tovu-mallo-cloud-intro-seen:'
export const CLOUD_NOTICE_HIDDEN = 'tovu-mallo-cloud-notice-hidden:'

export function hasFlag(key: string, orgId: string | null | undefined): boolean {
  if (!orgId) return false
  try {
    return editorStorage().get(key + orgId) === '1'
  } catch {
    return false
  }
}

export function setFlag(key: string, orgId: string | null | undefined): void {
  if (!orgId) return
  try {
    editorStorage().set(key + orgId, '1')
  } catch {
    // the notice then shows once more
  }
}
