/*
 * Keeps one list of assistant applications for the whole page, read from the shell, together with
 * the decision whether to suggest connecting one. State lives at module level, so every caller of
 * `useAgentClients` shares it. `refresh` fills the list and `change` refreshes after each attempt
 * to connect or disconnect. The suggestion needs a finished refresh, the elapsed timer, no
 * dismissal and no connected assistant.
 */
import { computed, readonly, ref, shallowRef } from 'vue'
import type { AgentClient, AgentClientSeen, AgentConnection } from '../../bridge/agent'
import { countText } from '../model/countText'
import { currentEditorShell } from '../services/editorShell'
import { editorStorage } from '../services/storage'

const dismissedKey = 'tovu-agent-nudge-dismissed'
const nudgeAfterMs = 240_000

const clients = shallowRef<readonly AgentClient[]>([])
const lastSeen = shallowRef<AgentClientSeen | null>(null)
const loading = ref(false)
const loaded = ref(false)
const isDismissed = ref(false)
const isNudgeDue = ref(false)
let nudgeTimer: ReturnType<typeof setTimeout> | undefined

const anyConnected = computed(() => clients.value.some(({ connected }) => connected))
const anyInstalled = computed(() => clients.value.some(({ installed }) => installed))

function canConnect(): boolean {
  const shell = currentEditorShell()
  return Boolean(shell?.capabilities.agentConnect && shell.listAgentClients)
}

/** The assistant applications of this computer, and whether they may drive the editor; one list for the page. */
export function useAgentClients() {
  isDismissed.value ||= editorStorage().get(dismissedKey) === '1'
  // Runs from the first call on this page; later calls neither restart nor add a timer.
  nudgeTimer ??= setTimeout(() => (isNudgeDue.value = true), nudgeAfterMs)
  return {
    clients,
    lastSeen,
    loading: readonly(loading),
    loaded: readonly(loaded),
    supported: computed(() => currentEditorShell()?.capabilities.agent === true),
    canConnect: computed(canConnect),
    anyConnected,
    anyInstalled,
    shouldNudge: computed(
      () => loaded.value && isNudgeDue.value && !isDismissed.value && !anyConnected.value && canConnect(),
    ),
    refresh,
    connect: (id: string) => change('connectAgentClient', id),
    disconnect: (id: string) => change('disconnectAgentClient', id),
    dismissNudge() {
      isDismissed.value = true
      editorStorage().set(dismissedKey, '1')
    },
  }
}

async function refresh(): Promise<void> {
  // A call during a running refresh returns at once, without waiting for its result.
  if (!canConnect() || loading.value) return
  loading.value = true
  const shell = currentEditorShell()
  try {
    clients.value = (await shell?.listAgentClients?.()) ?? []
    lastSeen.value = (await shell?.lastAgentClientSeen?.()) ?? null
  } catch {
    // A failure of either request empties the list, and `loaded` still turns true below.
    clients.value = []
  }
  loading.value = false
  loaded.value = true
}

async function change(
  action: 'connectAgentClient' | 'disconnectAgentClient',
  id: string,
): Promise<AgentConnection> {
  // Called without its shell as `this`, so the shell's method must not depend on it.
  const act = currentEditorShell()?.[action]
  if (!act) return { ok: false, needsRestart: false, error: 'Not supported here.' }
  const result = await act(id)
  await refresh()
  return result
}

/** "12 minutes ago". */
export function lastSeenLabel(atMs: number, nowMs = Date.now()): string {
  // A time in the future counts as zero minutes.
  const minutes = Math.max(0, Math.round((nowMs - atMs) / 60_000))
  if (minutes < 1) return 'just now'
  // 59 minutes stay minutes; 90 become `Math.round(1.5)`, so 2 hours.
  const [count, unit] = minutes < 60 ? [minutes, 'minute'] : [Math.round(minutes / 60), 'hour']
  return `${countText(count, unit)} ago`
}
