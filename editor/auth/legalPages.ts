import { currentEditorShell } from '../services/editorShell'

/** Shown where the host names no pages of its own. */
export const legalPages = {
  terms: 'https://portal.tovu.example/terms',
  privacy: 'https://portal.tovu.example/privacy',
  captchaPrivacy: 'https://policies.google.com/privacy',
  captchaTerms: 'https://policies.google.com/terms',
}

/** In the system's browser, or in a page of its own that can't reach ours. */
export function openWebPage(url: string): void {
  if (!url) return
  const shell = currentEditorShell()
  if (shell?.openExternal) shell.openExternal(url)
  else window.open(url, '_blank', 'noopener,noreferrer')
}
