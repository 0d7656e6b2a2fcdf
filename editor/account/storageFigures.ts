import type { WorkspaceStorageUsage } from '../services/workspaceStorage'

const gib = 2 ** 30
const leastBinBytes = 50 * 2 ** 20

/** Half up, which `toFixed` alone is not. */
const rounded = (value: number, decimals: number) =>
  (Math.round(value * 10 ** decimals + 1e-9) / 10 ** decimals).toFixed(decimals)

/** The texts of the cloud storage card, such as "3.3" and "of 100 GB". */
export function storageFigures({ usedBytes, quotaGb, trashBytes = 0 }: WorkspaceStorageUsage) {
  const usedGb = usedBytes / gib
  const hasQuota = quotaGb !== undefined && quotaGb !== null
  return {
    used: usedGb > 0 && usedGb < 0.1 ? '<0.1' : rounded(usedGb, usedGb < 10 ? 1 : 0),
    quota: quotaGb ? `of ${quotaGb} GB` : 'GB used',
    /** Of the quota; null without one. */
    fraction: hasQuota ? Math.min(1, usedBytes && usedBytes / (quotaGb * gib)) : null,
    /** In GB; null when it isn't worth emptying. */
    bin: trashBytes > leastBinBytes ? rounded(trashBytes / gib, 2) : null,
  }
}
