import { ref, type Ref } from 'vue'
import { currentEditorShell } from './editorShell'

const values = new Map<string, Ref<unknown>>()

/** One reactive value per key for the whole page; only the first caller's initialiser counts. */
export function useSharedState<T>(key: string, initialise: () => T): Ref<T>
export function useSharedState<T>(key: string): Ref<T | undefined>
export function useSharedState<T>(key: string, initialise?: () => T): Ref<T | undefined> {
  let value = values.get(key)
  if (!value) {
    value = ref(initialise?.())
    values.set(key, value)
  }
  return value as Ref<T | undefined>
}

/** The workspace that API paths are built for; the connection's own choice wins over one set here. */
export function useActiveOrg(): { orgId: Ref<string | null> } {
  const connected = currentEditorShell()?.connection.orgId ?? null
  const orgId = useSharedState<string | null>('tovu-active-org-id', () => connected)
  if (connected && orgId.value !== connected) orgId.value = connected
  return { orgId }
}
