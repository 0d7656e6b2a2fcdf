import { watch, type Ref } from 'vue'

/** A closed dialog gives the focus back; one that a menu opened, to the button of that menu, which is gone by then. */
export function returnFocus(isOpen: Ref<boolean | undefined>): void {
  let opener: HTMLElement | null = null
  watch(
    isOpen,
    open => {
      if (open) {
        const menuButton = document.querySelector<HTMLElement>('[aria-haspopup="menu"][aria-expanded="true"]')
        opener = menuButton ?? (document.activeElement as HTMLElement | null)
      } else {
        opener?.focus({ preventScroll: true })
      }
    },
    { flush: 'sync' },
  )
}
