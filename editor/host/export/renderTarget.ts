/*
 * Decides whether an export can be made on this device or in the cloud, and words what stands in
 * the way. The answer for this device comes from compiling a render plan as a trial. The answer
 * for the cloud is the first obstacle found in a fixed order, so the user reads one reason at a
 * time.
 */
import { countText } from '../../model/countText'
import { withoutUnfinished } from '../../model/exportBlockers'
import type { EditorComposition } from '../../model/types'
import type { OverlayPatch } from '../../render/overlayPatch'
import { compileRenderPlan } from '../../render/plan/compileRenderPlan'
import type { MissingServices } from '../../services/missingServices'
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
  const filmed = withoutUnfinished(composition)
  const { plan, reasons } = compileRenderPlan(filmed, { textOverlays, assumeAssets: true })
  // The plan itself is dropped; only its existence counts. The reasons are handed on in either
  // case.
  return { canRenderLocally: plan !== null, reasons }
}

/** Why the cloud can't make this output; empty when it can. */
export function cloudBlockedReason(
  settings: ExportSettings,
  durationMs: number,
  composition: Pick<EditorComposition, 'clips'> | null | undefined,
  missing: MissingServices = {},
): string {
  // Looked up by the route that starts a cloud render; a service that is missing outweighs
  // whatever the settings say.
  const reason = missing['POST /video-editor/render-jobs']
  if (reason) return reason
  if (settings.audioOnly) return 'Audio-only exports render on this device.'
  if (settings.container !== 'mp4') {
    return `${settings.container.toUpperCase()} exports render on this device.`
  }
  if (isPartial(settings, durationMs)) return 'Partial exports render on this device.'
  // A set, so that a file used by three clips counts once. Clips without an id are passed over,
  // and only ids such as “local:ab-1” count as files of this device.
  const onDevice = new Set(
    composition?.clips.map(({ orgFileId }) => orgFileId).filter(id => id && /^local:[\w-]+$/.test(id)),
  ).size
  if (onDevice > 0) {
    return `${countText(onDevice, 'file')} ${onDevice === 1 ? 'is' : 'are'} only on this device. Make it a cloud project (from the save menu) to render in the cloud.`
  }
  return ''
}

/** What is in the way of any export, and the way out. */
export const notYetExportable = (reasons: readonly string[]): string =>
  `This can’t be exported yet: ${reasons.join(' · ')}. Complete or delete them on the timeline first.`
