import type { OverlayPatch } from '../overlayPatch'
import type { PictureSheets } from '../plan/planOptions'
import { newCanvas, pngBase64 } from '../pictures/drawnPicture'

/** Fewer pictures than this travel one by one. */
const FEW = 40
const SIDE = 2048
/** Pictures of this size would hardly share a sheet. */
const LARGE = SIDE ** 2 / 4

interface Sheet {
  canvas: HTMLCanvasElement
  x: number
  y: number
  rowHeight: number
}

/**
 * Puts many small pictures on a few large sheets. A talk with moving captions has a picture for every word, and
 * a render can open only so many files.
 */
export async function pictureSheets(patches: readonly OverlayPatch[]): Promise<PictureSheets | undefined> {
  if (patches.length < FEW) return undefined
  // Long lines of a film in 4K are wider than other sheets.
  const side = Math.min(2 * SIDE, Math.max(SIDE, ...patches.map(({ w }) => w)))
  const sheets: Sheet[] = []
  const places: PictureSheets['places'] = []
  const known = new Map<string, { sheet: number; x: number; y: number }>()
  for (const [i, { w, h, data }] of patches.entries()) {
    if (w > side || h > side || w * h > LARGE) continue
    const sheet = sheetFor(sheets, side, w, h)
    places[i] = known.get(data)
    if (places[i]) continue
    const bytes = Uint8Array.from(atob(data), character => character.charCodeAt(0))
    const picture = await createImageBitmap(new Blob([bytes], { type: 'image/png' }))
    sheet.canvas.getContext('2d')?.drawImage(picture, sheet.x, sheet.y)
    picture.close()
    const place = { sheet: sheets.indexOf(sheet), x: sheet.x, y: sheet.y }
    places[i] = place
    known.set(data, place)
    sheet.x += w
    sheet.rowHeight = Math.max(sheet.rowHeight, h)
  }
  return { pictures: sheets.map(({ canvas }) => pngBase64(canvas)), places }
}

/** The last sheet, moved on to where a picture of that size fits, or a new one. */
function sheetFor(sheets: Sheet[], side: number, w: number, h: number): Sheet {
  const last = sheets.at(-1)
  if (last && last.x + w > side) Object.assign(last, { x: 0, y: last.y + last.rowHeight, rowHeight: 0 })
  if (last && last.y + h <= side) return last
  const sheet = { canvas: newCanvas(side, side), x: 0, y: 0, rowHeight: 0 }
  sheets.push(sheet)
  return sheet
}
