/**
 * Lists the library's tabs and works out which fit beside a button for the rest. Tabs are kept
 * from the left within the budget, then dropped from the right until the active one fits.
 */
export const LIBRARY_TABS = [
  { value: 'media', label: 'Media', icon: 'mdi-image-multiple-outline' },
  { value: 'music', label: 'Music', icon: 'mdi-music-note' },
  { value: 'text', label: 'Text', icon: 'mdi-format-text' },
  { value: 'shapes', label: 'Shapes', icon: 'mdi-shape-outline' },
  { value: 'effects', label: 'Effects', icon: 'mdi-auto-fix' },
] as const
export type LibraryTab = (typeof LIBRARY_TABS)[number]['value']

export const LIBRARY_TAB_GAP_PX = 4
/** Room for the button that lists the hidden tabs. */
const LIBRARY_MORE_RESERVE_PX = 40

/** The tabs that a strip has room for; the active one always shows. */
export function fitLibraryTabs<T extends string>(
  tabs: readonly T[],
  widths: readonly number[],
  active: T,
  stripWidth: number,
): { shown: T[]; hidden: T[] } {
  const costs = new Map(tabs.map((tab, index) => [tab, (widths[index] ?? 0) + LIBRARY_TAB_GAP_PX]))
  // Each cost includes a gap, so starting one gap below zero cancels the extra: 70 and 65 give
  // 139.
  const widthOf = (row: readonly T[]) =>
    row.reduce((sum, tab) => sum + (costs.get(tab) ?? 0), -LIBRARY_TAB_GAP_PX)
  const isMeasured = stripWidth > 0 && widths.length === tabs.length
  if (!isMeasured || widthOf(tabs) <= stripWidth) return { shown: [...tabs], hidden: [] }

  const budget = stripWidth - LIBRARY_MORE_RESERVE_PX - LIBRARY_TAB_GAP_PX
  const firstOut = tabs.findIndex((_, index) => widthOf(tabs.slice(0, index + 1)) > budget)
  const shown = firstOut < 0 ? [...tabs] : tabs.slice(0, firstOut)
  if (!shown.includes(active)) {
    // With 206 px and the last tab active, 277 and 218 are too wide, 149 fits. The active tab is
    // added even if it alone exceeds the budget.
    while (shown.length > 0 && widthOf([...shown, active]) > budget) shown.pop()
    shown.push(active)
  }
  return { shown, hidden: tabs.filter(tab => !shown.includes(tab)) }
}
