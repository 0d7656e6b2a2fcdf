import type { SystemResources } from '../../../../bridge/app'
import { countText } from '../../../model/countText'
import { currentEditorShell } from '../../../services/editorShell'

export const MIN_CORES = 4
export const MIN_MEMORY_GB = 8

export interface HardwareProfile {
  /** Logical processors; null when unknown. */
  cores: number | null
  memoryGb: number | null
  belowMinimum: boolean
  /** One text for each shortfall. */
  reasons: string[]
}

export function hardwareCheck(cores: number | null, memoryGb: number | null): HardwareProfile {
  const reasons: string[] = []
  if (cores !== null && cores < MIN_CORES) {
    reasons.push(`${countText(cores, 'CPU core')} (recommended: ${MIN_CORES}+)`)
  }
  if (memoryGb !== null && memoryGb < MIN_MEMORY_GB) {
    reasons.push(`${memoryGb} GB memory (recommended: ${MIN_MEMORY_GB}+)`)
  }
  return { cores, memoryGb, belowMinimum: reasons.length > 0, reasons }
}

export async function readHardwareProfile(): Promise<HardwareProfile> {
  // Browsers round this figure and cap it, so the host's own one is better.
  const { hardwareConcurrency, deviceMemory } = navigator as Navigator & { deviceMemory?: number }
  const resources = await systemResources().catch(() => null)
  const bytes = resources?.totalMemBytes
  return hardwareCheck(
    hardwareConcurrency || null,
    bytes ? Math.round(bytes / 2 ** 30) : (deviceMemory ?? null),
  )
}

/** What the host tells of this machine; null when it does not. */
export async function systemResources(): Promise<SystemResources | null> {
  return (await currentEditorShell()?.systemResources?.()) ?? null
}

let noticeShown = false
export const minimumNoticeShown = () => noticeShown
export function markMinimumNoticeShown(): void {
  noticeShown = true
}
