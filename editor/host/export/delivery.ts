/*
 * Saves the main film to the device, then its further versions one after another, and turns each
 * outcome into a row for the export to show. `saveOne` does a single save and pairs its status
 * with that row.
 */
import type { ExportDestinations } from './exportDestinations'
import { aspectSuffix, type ExportResult } from './exportResult'
import type { RenderedVideo } from './renderState'
import { saveVideoToDevice, type SaveStatus } from './saveToDevice'

export interface Delivery {
  results: ExportResult[]
  /** Everything is where the user wanted it. */
  isComplete: boolean
}

/** Sends a finished video and its further versions where the user chose, and tells what became of each. */
export async function deliver(
  { generatedUrl, extension, localVariants, missingVariants }: RenderedVideo,
  destinations: ExportDestinations,
  baseName: string,
): Promise<Delivery> {
  if (!destinations.device.enabled) return { results: [], isComplete: false }
  const saves = [await saveOne(generatedUrl, `${baseName}.${extension}`, 'device', extension)]
  // Cancelling the first save calls off the further versions too; a failed one does not.
  if (saves[0]?.status !== 'cancelled') {
    for (const { key, previewUrl } of localVariants) {
      const name = `${baseName}-${aspectSuffix(key)}.${extension}`
      saves.push(await saveOne(previewUrl, name, `device-${key}`, extension))
    }
  }
  const missing = missingVariants.map(key => ({
    ...{ key: `device-${key}`, ok: false, label: `${key} version`, error: 'It could not be made' },
  }))
  // A cancelled save has an `ok` row but is not `saved`, so the delivery does not count as
  // complete.
  return {
    results: [...saves.map(({ row }) => row), ...missing],
    isComplete: saves.every(({ status }) => status === 'saved'),
  }
}

async function saveOne(
  url: string | null | undefined,
  name: string,
  key: string,
  extension: string,
): Promise<{ status: SaveStatus; row: ExportResult }> {
  const { status, path, error } = await saveVideoToDevice(url, name, extension)
  // The label takes the file name from the path that was really written, with either kind of
  // slash: `C:\films\trip.mp4` gives `trip.mp4`. Without a path it falls back to `name`, and the
  // row offers nothing to open.
  const rows: Record<SaveStatus, ExportResult> = {
    saved: {
      ...{ key, ok: true, label: `Saved “${path?.split(/[\\/]/).at(-1) || name}” to this computer` },
      ...(path && { open: { kind: 'path' as const, path } }),
    },
    cancelled: { key, ok: true, isCancelled: true, label: `Not saved — cancelled (${name})` },
    failed: { key, ok: false, label: name, error: error ?? 'Could not write the file' },
  }
  return { status, row: rows[status] }
}
