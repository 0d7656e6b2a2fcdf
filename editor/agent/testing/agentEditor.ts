/*
 * Builds a working editor for tests from sketched clips: a composition store, a playback clock and
 * a media shelf, with `null` in place of a stage. It registers them as the open editor, so tools
 * called by name through `callAgentTool` act on the same composition that the test holds. Shell
 * and registration outlive the call, so both are reset when the test finishes.
 */
import { onTestFinished } from 'vitest'
import { computed, effectScope } from 'vue'
import type { AgentAnswer } from '../../../bridge/agent'
import { createPlaybackClock, type PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import { compWith, type ClipSketch } from '../../model/testing/sampleComp'
import type { EditorComposition } from '../../model/types'
import { installEditorShell, type EditorShell } from '../../services/editorShell'
import { registerEditorAgent, resetAgentState } from '../../workspace/activeEditor'
import { useResultsLanding, type LandingContext } from '../../workspace/ai/useResultsLanding'
import { useVoiceResults } from '../../workspace/ai/useVoiceResults'
import { createMediaShelf, type MediaShelf, shelfOfLoaded } from '../../workspace/mediaShelf'
import { callAgentTool } from '../callAgentTool'

/** An open editor without its screen, and an assistant in a workspace that drives it. */
export function agentEditor(
  clips: ClipSketch[],
  fields: Partial<EditorComposition> = {},
  shell: Partial<EditorShell> = {},
) {
  const comp = compWith(clips, fields)
  const playback = createPlaybackClock(computed(() => comp.durationMs))
  // The caller's fields come last and replace whole entries: a `connection` passed in must bring
  // its own `apiBase` and `orgId`.
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: 'http://127.0.0.1:9', orgId: 'org' },
    capabilities: {},
    ...shell,
  })
  registerEditorAgent({ comp, playback, stage: () => null })
  // No component owns the effects made below, so this scope collects them and one `stop` ends
  // them.
  const scope = effectScope()
  const shelf = scope.run(() => createMediaShelf(comp)) as MediaShelf
  // The shelf is filled from the composition before the landing of results is wired to it.
  shelf.set(shelfOfLoaded(comp))
  scope.run(() => landResults(comp, playback, shelf))
  onTestFinished(() => {
    scope.stop()
    resetAgentState()
    installEditorShell(null)
  })
  return {
    comp,
    playback,
    ...assistant(),
    // Looked up at each call, so a test sees the clip as it stands after a tool has run.
    clip: (id: string) => clipOf(comp, id),
    open(composition: EditorComposition): void {
      comp.loadComposition(composition)
      shelf.set(shelfOfLoaded(comp))
    },
  }
}

/** As the open editor does, what the cloud makes is put in its clip. */
function landResults(comp: CompositionStore, playback: PlaybackClock, shelf: MediaShelf): void {
  const editor: LandingContext = {
    comp,
    playback,
    shelf,
    props: { modelValue: true, orgId: 'org' },
    showToast: () => {},
  }
  useResultsLanding(
    editor,
    useVoiceResults(editor, () => {}),
  )
}

export function assistant() {
  return {
    call: callAgentTool,
    /** The facts of an answer; a refusal is thrown. */
    async facts(name: string, args?: Record<string, unknown>) {
      return factsOf(await callAgentTool(name, args))
    },
    // Gives the summary of a refusal too, where `facts` would throw.
    says: async (name: string, args?: Record<string, unknown>) => (await callAgentTool(name, args)).summary,
  }
}

function factsOf(answer: AgentAnswer): Record<string, unknown> {
  // The refusal's own words become the test failure. An answer without data counts as an empty
  // record.
  if (!answer.ok) throw new Error(answer.summary)
  return (answer.data ?? {}) as Record<string, unknown>
}

function clipOf(comp: CompositionStore, id: string) {
  const clip = comp.clipById(id)
  if (!clip) throw new Error(`No clip ${id}`)
  return clip
}
