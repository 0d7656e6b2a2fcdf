import { computed } from 'vue'
import { useAuthTheme } from '../services/authTheme'
import './look.css'

/** The classes that put the sign-in look on an element, popups included. */
export function useAuthLook() {
  const { dark } = useAuthTheme()
  const lookClass = computed(() => (dark.value ? 'tv-auth' : 'tv-auth tv-auth--light'))
  return { dark, lookClass }
}
