import { currentEditorShell } from './editorShell'

/** In the system's browser, or in a page of its own that can't reach ours. */
export function openWebPage(url: string): void {
  if (!url) return
  const shell = currentEditorShell()
  if (shell?.openExternal) shell.openExternal(url)
  else window.open(url, '_blank', 'noopener,noreferrer')
}
