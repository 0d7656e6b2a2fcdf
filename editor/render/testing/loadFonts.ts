import { commands } from 'vitest/browser'
import { ensureFontLoaded, FONT_CATALOG } from '../../model/text/fonts'

/** Declares the faces of the application to the page of a test, and loads them. */
export async function loadFonts() {
  const faces = document.createElement('link')
  Object.assign(faces, { rel: 'stylesheet', href: await commands.fontStylesheet() })
  const loaded = new Promise(resolve => (faces.onload = resolve))
  document.head.append(faces)
  await loaded
  await Promise.all(FONT_CATALOG.map(({ key }) => ensureFontLoaded(key)))
}
