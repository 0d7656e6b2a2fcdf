import { filterElement, WHOLE_BOX } from './filterMarkup'

/**
 * Breaks a picture into blocks of that size: one sample from the middle of each, spread over the block. Where a
 * block at the edge has no middle, the picture itself is left, but nowhere else: it would be seen through faint blocks.
 */
export function pixelateFilter(id: string, blockPx: number): string {
  const half = Math.floor(blockPx / 2)
  const size = 2 * half + 1 // odd, so that blocks meet without lying over each other
  return filterElement(
    id,
    WHOLE_BOX,
    `<feFlood x="${half}" y="${half}" width="1" height="1" flood-color="#000" result="dot"/>` +
      `<feComposite in="dot" in2="dot" operator="over" x="0" y="0" width="${size}" height="${size}" result="cell"/>` +
      '<feTile in="cell" x="0" y="0" width="100%" height="100%" result="cells"/>' +
      '<feComposite in="SourceGraphic" in2="cells" operator="in" result="samples"/>' +
      `<feMorphology in="samples" operator="dilate" radius="${half}" result="blocks"/>` +
      `<feMorphology in="cells" operator="dilate" radius="${half}" result="covered"/>` +
      '<feComposite in="SourceGraphic" in2="covered" operator="out" result="edges"/>' +
      '<feComposite in="blocks" in2="edges" operator="over"/>',
  )
}
