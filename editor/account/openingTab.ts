import { ref, watch, type Ref } from 'vue'

/** The tab of a settings dialog: each opening starts at the wanted one, or the first where it has no such tab. */
export function openingTab<Tab extends string>(
  isOpen: Ref<boolean | undefined>,
  wanted: () => string,
  tabs: readonly { value: Tab }[],
): Ref<Tab> {
  const start = () => (tabs.find(({ value }) => value === wanted()) ?? tabs[0])?.value as Tab
  const tab = ref(start()) as Ref<Tab>
  watch(isOpen, open => open && (tab.value = start()), { flush: 'sync' })
  return tab
}
