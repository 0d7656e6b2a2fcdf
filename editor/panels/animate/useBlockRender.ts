/*
 * Starts the rendering of a block and turns the progress it reports into a percentage and a line
 * of text. Both live in one reactive object, which `show` changes in place while the renderer
 * runs. The clip's id is asked for at each start, so a panel that has moved on to another clip
 * renders that one.
 */
import { reactive } from 'vue'
import type { AnimateProgress } from '../../../bridge/animate'
import type { CompositionStore } from '../../model/store'
import { renderAnimateBlock } from '../../render/animate/renderBlock'
import { currentEditorShell } from '../../services/editorShell'

/** Renders a block from its panel and says how far it is. How it ends stands in the conversation. */
export function useBlockRender(comp: CompositionStore, clipId: () => string) {
  const progress = reactive({ percent: 0, text: 'Starting…' })

  function show({ phase, fraction }: AnimateProgress): void {
    progress.percent = Math.round(fraction * 100)
    progress.text = textOf(phase, progress.percent)
  }

  async function renderBlock(): Promise<void> {
    // Clears what the last run left, such as "Done" at 100.
    Object.assign(progress, { percent: 0, text: 'Loading the page…' })
    await renderAnimateBlock(comp, clipId(), show)
  }

  return { progress, renderBlock, stopRender: () => void currentEditorShell()?.cancelAnimation?.() }
}

function textOf(phase: AnimateProgress['phase'], percent: number): string {
  switch (phase) {
    case 'capturing':
      return `Drawing frames… ${percent}%`
    case 'encoding':
      return 'Encoding…'
    case 'done':
      return 'Done'
    default:
      return 'Loading the page…'
  }
}
