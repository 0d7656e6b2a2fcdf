import type { RenderTarget } from './renderTarget'

/** Where a finished video goes. */
export interface ExportDestinations {
  device: { enabled: boolean }
}

/** What a render makes here is saved here. */
export const initialDestinations = (target: RenderTarget): ExportDestinations => ({
  device: { enabled: target === 'local' },
})

export const isAnythingChosen = ({ device }: ExportDestinations) => device.enabled

/** One sentence of what the Export button will do. */
export const sendSummary = ({ device }: ExportDestinations) =>
  device.enabled ? 'Export will save it to this computer.' : 'Nothing selected to export to.'
