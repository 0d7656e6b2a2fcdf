import { computed, readonly, ref, shallowReadonly, shallowRef } from 'vue'
import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import { useEditorSession } from '../services/project/useEditorSession'
import type { MediaItem } from '../model/types'

/** What an open editor lets the assistant's tools reach. */
export interface EditorAgentSession {
  comp: CompositionStore
  playback: PlaybackClock
  /** The element that shows the composition's current frame, looked up at each call. */
  stage(): HTMLElement | null
  /** Puts a file among the project's media. */
  addMedia?(item: MediaItem): void
}

/** What a tool is given. All but the workspace is looked up at each reading. */
export interface ToolContext {
  readonly comp: CompositionStore | null
  readonly playback: PlaybackClock | null
  readonly stageEl: HTMLElement | null
  addMedia(item: MediaItem): void
  readonly orgId: string | null
}

export interface AgentActivityEntry {
  id: number
  tool: string
  summary: string
  ok: boolean
  /** In milliseconds since 1970. */
  at: number
}

/** How long the assistant counts as busy after its last action. */
export const AGENT_IDLE_MS = 2500
const ENTRIES_KEPT = 40

const current = shallowRef<EditorAgentSession | null>(null)
const activity = shallowRef<readonly AgentActivityEntry[]>([])
const busy = ref(false)
let lastId = 0
let idleTimer: ReturnType<typeof setTimeout> | undefined

export const agentEditorReady = computed(() => current.value !== null)
/** The newest last. */
export const agentActivity = shallowReadonly(activity)
export const agentBusy = readonly(busy)

/** Makes this the page's open editor. The answer ends that, unless another has taken its place since. */
export function registerEditorAgent(session: EditorAgentSession): () => void {
  current.value = session
  return () => {
    if (current.value === session) current.value = null
  }
}

export function agentToolContext(orgId: string | null): ToolContext {
  return {
    orgId,
    /** Null also while the window only shows one side of a comparison. */
    get comp() {
      return useEditorSession().readOnly.value ? null : (current.value?.comp ?? null)
    },
    get playback() {
      return current.value?.playback ?? null
    },
    get stageEl() {
      return current.value?.stage() ?? null
    },
    addMedia: item => current.value?.addMedia?.(item),
  }
}

export function recordAgentActivity(tool: string, summary: string, ok: boolean): void {
  const entry = { id: ++lastId, tool, summary, ok, at: Date.now() }
  activity.value = [...activity.value.slice(1 - ENTRIES_KEPT), entry]
  busy.value = true
  clearTimeout(idleTimer)
  idleTimer = setTimeout(() => (busy.value = false), AGENT_IDLE_MS)
}

export function resetAgentState(): void {
  clearTimeout(idleTimer)
  current.value = null
  activity.value = []
  busy.value = false
  lastId = 0
}
