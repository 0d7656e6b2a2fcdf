import { ref, watch, type Ref } from 'vue'

/** The pages' own storage: what is set here holds for this installation, whoever is signed in. */
function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null // private windows may refuse any access
  }
}

export function storePreference(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // what can't be kept still holds for this page
  }
}

/** A stored JSON record, or the default where there is none that can be read. */
export function recordPreference<T extends object>(key: string, otherwise: T): T {
  try {
    const value: unknown = JSON.parse(read(key) ?? '')
    return typeof value === 'object' && value !== null ? (value as T) : otherwise
  } catch {
    return otherwise
  }
}

/** A text that is stored whenever it changes. */
export function storedChoice<T>(key: string, parse: (text: string | null) => T): Ref<T> {
  const choice = ref(parse(read(key))) as Ref<T>
  watch(choice, value => storePreference(key, String(value)), { flush: 'sync' })
  return choice
}
