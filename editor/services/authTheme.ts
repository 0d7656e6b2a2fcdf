import { computed, ref } from 'vue'
import { currentEditorShell } from './editorShell'

const storageKey = 'tovu-mallo-auth-theme'
const chosen = ref<boolean | null>(null)

const dark = computed({
  get: () => chosen.value ?? true,
  set(isDark) {
    chosen.value = isDark
    currentEditorShell()?.storage?.set(storageKey, isDark ? 'dark' : 'light')
  },
})

/** Light or dark for the screens outside the editor; kept, and read by the shell at start. */
export function useAuthTheme() {
  chosen.value ??= storedChoice() ?? !systemPrefersLight()
  return { dark }
}

function storedChoice(): boolean | null {
  const stored = currentEditorShell()?.storage?.get(storageKey)
  return stored === 'light' || stored === 'dark' ? stored === 'dark' : null
}

function systemPrefersLight(): boolean {
  try {
    return window.matchMedia('(prefers-color-scheme: light)').matches
  } catch {
    return false
  }
}
