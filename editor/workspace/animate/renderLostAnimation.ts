import { renderAnimateBlock } from '../../render/animate/renderBlock'
import type { EditorContext } from '../editorContext'

/** Makes the footage of an animation anew from its document, which is still in the project. */
export async function renderLostAnimation({ comp, showToast }: EditorContext, clipId: string): Promise<void> {
  showToast('Rendering the animation again…', 'info')
  const rendered = await renderAnimateBlock(comp, clipId)
  if (rendered.ok) showToast('The animation is back')
  else showToast(rendered.error, 'error')
}
