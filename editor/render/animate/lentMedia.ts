import { shallowReactive } from 'vue'
import { currentEditorShell } from '../../services/editorShell'

/** By the page's own address of a medium: where animations, which run in other origins, find the same one. */
const addresses = shallowReactive(new Map<string, string>())
const onTheirWay = new Map<string, Promise<void>>()

const isOfThisPage = (url: string) => url.startsWith('blob:')

/** The address for an animation; null while a copy is still being made. */
export function addressForAnimations(url: string, mimeType: string): string | null {
  if (!isOfThisPage(url)) return url
  void lend(url, mimeType)
  return addresses.get(url) ?? null
}

/** Settles when animations can load the medium, or never will. */
export function lend(url: string, mimeType: string): Promise<void> {
  if (!isOfThisPage(url)) return Promise.resolve()
  const known = onTheirWay.get(url) ?? copy(url, mimeType).catch(() => {})
  onTheirWay.set(url, known)
  return known
}

async function copy(url: string, mimeType: string): Promise<void> {
  const lendToAnimations = currentEditorShell()?.lendToAnimations
  if (!lendToAnimations) return
  const data = new Uint8Array(await (await fetch(url)).arrayBuffer())
  const [, kind = 'bin'] = /\/([\w-]+)/.exec(mimeType) ?? []
  const file = await lendToAnimations({ data, name: `media.${kind}` })
  if (file) addresses.set(url, file.url)
}
