import { computed, readonly, ref, shallowReadonly, shallowRef } from 'vue'
import type { PlaybackClock } from '../model/playbackClock'
import type { CompositionStore } from '../model/store'
import type { MediaItem } from '../model/types'
import { useEditorSession } from '../services/project/useEditorSession'

/** What an open editor lets the assistant's tools reach. */
export interface EditorAgentSession {
  comp: CompositionStore
  playback: PlaybackClock
  /** The element that shows the composition's current frame, looked up at each call. */
  stage(): HTMLElement | null
  /** Puts a file among the project's media. */
  addMedia?(item: MediaItem): void
}

/**
 * What a tool is given: the project that was open when its call began. Once that is closed, every reach for it
 * throws a `ProjectLeftError`, also through a store that the tool has kept over a wait.
 */
export interface ToolContext {
  readonly comp: CompositionStore | null
  readonly playback: PlaybackClock | null
  readonly stageEl: HTMLElement | null
  addMedia(item: MediaItem): void
  readonly orgId: string | null
  /** Whether the call's project has been closed since. */
  readonly hasLeft: boolean
  /** From here on the call is about the project that is open now. For tools that open one. */
  followOpenProject(): void
}

/** A call has outlived its project. */
export class ProjectLeftError extends Error {
  constructor() {
    super(
      'The project that this was for has been closed, or another one opened, before it was done. The result was not put on any timeline. Call `get_editor_state` for what is open now.',
    )
  }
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

interface OpenedSession extends EditorAgentSession {
  /** The store as the editor itself uses it. */
  ownStore: CompositionStore
}

const current = shallowRef<OpenedSession | null>(null)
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
  const isOpen = () => current.value === opened
  const opened: OpenedSession = {
    ...session,
    comp: storeWhile(isOpen, session.comp),
    ownStore: session.comp,
  }
  current.value = opened
  return () => {
    if (isOpen()) current.value = null
  }
}

/** The store itself, but only as long as its project is open. */
function storeWhile(isOpen: () => boolean, store: CompositionStore): CompositionStore {
  const reached = () => (isOpen() ? store : leftProject())
  return new Proxy(store, {
    get: (_, key) => Reflect.get(reached(), key) as unknown,
    set: (_, key, value) => Reflect.set(reached(), key, value),
  })
}

function leftProject(): never {
  throw new ProjectLeftError()
}

/** For who goes on calling tools, and means the project that they began in. */
export const isOpenStore = (store: CompositionStore) => current.value?.ownStore === store

export function agentToolContext(orgId: string | null): ToolContext {
  let session = current.value
  const hasLeft = () => session !== null && session !== current.value
  const reached = () => (hasLeft() ? leftProject() : session)
  return {
    orgId,
    /** Null also while the window only shows one side of a comparison. */
    get comp() {
      const comp = reached()?.comp ?? null
      return useEditorSession().readOnly.value ? null : comp
    },
    get playback() {
      return reached()?.playback ?? null
    },
    get stageEl() {
      return reached()?.stage() ?? null
    },
    addMedia: item => reached()?.addMedia?.(item),
    get hasLeft() {
      return hasLeft()
    },
    followOpenProject() {
      session = current.value
    },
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
