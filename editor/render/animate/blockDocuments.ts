import type { AnimateAsset as EngineAsset } from '../../../bridge/animate'
import type { CompositionStore } from '../../model/store'
import type { AnimateAsset, EditorClip } from '../../model/types'
import { buildAnimateDocument } from './animateDocument'
import { addressForAnimations, lend } from './lentMedia'

/** On the stage nobody steps the films, so they play by themselves. */
const playFilms =
  "for (const film of document.querySelectorAll('video')) { film.muted = true; film.play().catch(() => {}) }"

/** The asset's medium as the project has it now; an address noted earlier may have gone. */
function sourceOf(comp: CompositionStore, { mediaId, url }: AnimateAsset): string | null {
  const { clips, shelf = [] } = comp.composition
  const source = [...clips, ...shelf].find(({ orgFileId, srcUrl }) => orgFileId === mediaId && srcUrl)
  return source?.srcUrl || url || null
}

/** Where an animation can load the asset; null while it can't, or can't yet. */
export function resolveAnimateAssetUrl(comp: CompositionStore, asset: AnimateAsset): string | null {
  const url = sourceOf(comp, asset)
  return url && addressForAnimations(url, asset.mimeType)
}

function documentOf(
  { animate }: EditorClip,
  placeOf: (asset: AnimateAsset) => string | null,
  script?: string,
): string {
  if (!animate) return ''
  const { html, width, height, assets } = animate
  const assetUrl = (token: string) => {
    const asset = assets.find(known => known.token === token)
    return asset && placeOf(asset)
  }
  return buildAnimateDocument({ html, width, height, assetUrl, script })
}

/** The document that the stage plays. */
export const animateDocumentFor = (comp: CompositionStore, clip: EditorClip): string =>
  documentOf(clip, asset => resolveAnimateAssetUrl(comp, asset), playFilms)

/** The document that footage is made of; its assets come by their tokens. */
export const animateRenderDocument = (clip: EditorClip): string =>
  documentOf(clip, ({ token }) => `asset/${token}`)

export async function animateRequestAssets(
  comp: CompositionStore,
  { animate }: EditorClip,
): Promise<EngineAsset[]> {
  const assets = animate?.assets ?? []
  await Promise.all(assets.map(asset => lend(sourceOf(comp, asset) ?? '', asset.mimeType)))
  return assets.flatMap(asset => {
    const url = resolveAnimateAssetUrl(comp, asset)
    return url ? [{ token: asset.token, url, mimeType: asset.mimeType }] : []
  })
}
