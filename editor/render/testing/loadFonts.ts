import { commands } from 'vitest/browser'
import { ensureFontLoaded, FONT_CATALOG } from '../../model/text/fonts'

/** Declares the faces of the application to the page of a test. As in the application, they are loaded when needed. */
export async function declareFonts() {
  const faces = document.createElement('link')
  Object.assign(faces, { rel: 'stylesheet', href: await commands.fontStylesheet() })
  const declared = new Promise(resolve => (faces.onload = resolve))
  document.head.append(faces)
  await declared
}

export async function loadFonts() {
  await declareFonts()
  await Promise.all(FONT_CATALOG.map(({ key }) => ensureFontLoaded(key)))
}
