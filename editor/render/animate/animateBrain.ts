import { computed, ref } from 'vue'
import { useEditorAuth } from '../../services/accountSession'
import { currentEditorShell } from '../../services/editorShell'

/** Starts Claude Code with the channel on which people's messages arrive. */
export const ANIMATE_CHANNEL_COMMAND = 'claude --dangerously-load-development-channels server:tovu-mallo'

interface WorkspaceSettings {
  aiAnimate?: { brain?: string }
}

/** Who writes the animations: the cloud's gateway, or an assistant on this machine. The workspace decides. */
export const animateBrain = computed<'gateway' | 'channel'>(() => {
  const { organizations, activeOrgId } = useEditorAuth()
  const workspace = organizations.value.find(({ id }) => id === activeOrgId.value)
  const settings = workspace?.settings as WorkspaceSettings | undefined
  return settings?.aiAnimate?.brain === 'gateway' ? 'gateway' : 'channel'
})

const listeners = ref(0)
let isFollowing = false

/** From the first question on the page knows how many assistants listen. */
function followListeners(): void {
  const channel = currentEditorShell()?.animateChannel
  if (isFollowing || !channel) return
  isFollowing = true
  channel.onListeners(count => (listeners.value = count))
  channel.listeners().then(
    count => (listeners.value = count),
    () => {},
  )
}

interface AnimateBrainStatus {
  ready: boolean
  detail: string
}

export const animateBrainStatus = computed<AnimateBrainStatus>(() => {
  if (animateBrain.value === 'gateway') return { ready: true, detail: 'Thinks on the AI gateway' }
  followListeners()
  if (listeners.value > 0) return { ready: true, detail: 'Claude Code is listening' }
  return {
    ready: false,
    detail: 'Claude Code is not listening. Start it with the AI Animate channel enabled.',
  }
})
