import type { ExportResult } from '../exportResult'

export type Report = ReturnType<typeof createReport>

/** Collects what becomes of a delivery. A second try keeps what the first achieved, and does none of it again. */
export function createReport(earlier: readonly ExportResult[] = []) {
  const rows = earlier.filter(({ ok, isFinal }) => ok || isFinal)
  return {
    rows,
    find: (key: string) => rows.find(row => row.key === key),
    add: (row: ExportResult) => void rows.push(row),
  }
}
