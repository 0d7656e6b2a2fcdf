import { ref, watch, type Ref } from 'vue'
import { pageStorage, storedJson } from '../../services/storage'

/** A stored JSON record, or the default where there is none that can be read. */
export function recordPreference<T extends object>(key: string, otherwise: T): T {
  const value = storedJson(pageStorage, key)
  return typeof value === 'object' && value !== null ? (value as T) : otherwise
}

/** A text that is stored whenever it changes. */
export function storedChoice<T>(key: string, parse: (text: string | null) => T): Ref<T> {
  const choice = ref(parse(pageStorage.get(key))) as Ref<T>
  watch(choice, value => pageStorage.set(key, String(value)), { flush: 'sync' })
  return choice
}
