import type { EditorComposition } from '../../model/types'
import type { OverlayPatch } from '../../render/overlayPatch'
import { compileRenderPlan } from '../../render/plan/compileRenderPlan'
import { isPartial, type ExportSettings } from './exportSettings'

export type RenderTarget = 'local' | 'cloud'

export interface LocalRenderCapability {
  canRenderLocally: boolean
  reasons: string[]
}

/** Whether this device's renderer can make the composition, or why not. */
export function localRenderCapability(
  composition: EditorComposition | null | undefined,
  textOverlays: readonly OverlayPatch[] = [],
): LocalRenderCapability {
  if (!composition?.clips.length) {
    return { canRenderLocally: false, reasons: ['There is nothing to render yet'] }
  }
  const { plan, reasons } = compileRenderPlan(composition, { textOverlays, assumeAssets: true })
  return { canRenderLocally: plan !== null, reasons }
}

/** Why the cloud can't make this output; empty when it can. */
export function cloudBlockedReason(
  settings: ExportSettings,
  durationMs: number,
  composition: Pick<EditorComposition, 'clips'> | null | undefined,
): string {
  if (settings.audioOnly) return 'Audio-only exports render on this device.'
  if (settings.container !== 'mp4') {
    return `${settings.container.toUpperCase()} exports render on this device.`
  }
  if (isPartial(settings, durationMs)) return 'Partial exports render on this device.'
  const onDevice = new Set(
    composition?.clips.map(({ orgFileId }) => orgFileId).filter(id => id && /^local:[\w-]+$/.test(id)),
  ).size
  if (onDevice > 0) {
    const files = onDevice === 1 ? '1 file is' : `${onDevice} files are`
    return `${files} only on this device. Make it a cloud project (from the save menu) to render in the cloud.`
  }
  return 'This version renders on your device only.'
}
