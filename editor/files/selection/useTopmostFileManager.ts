import { onBeforeUnmount, onMounted } from 'vue'

/** The browsers that are shown, the one shown last on top. */
const shown: symbol[] = []

/** Of several browsers, as when one picks files above another, only the topmost listens to the keys. */
export function useTopmostFileManager() {
  const token = Symbol('files browser')
  onMounted(() => shown.push(token))
  onBeforeUnmount(() => {
    const at = shown.indexOf(token)
    if (at >= 0) shown.splice(at, 1)
  })
  return { token, isTopmost: () => shown.at(-1) === token }
}
