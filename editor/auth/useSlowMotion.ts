import { onMounted, onScopeDispose, type Ref } from 'vue'

const stepMs = 250
const restAfterMs = 20_000
const signsOfLife = ['pointermove', 'pointerdown', 'keydown', 'wheel', 'focus'] as const

/**
 * Moves the paused animations inside a page by a step now and then. Run by the browser they would draw it anew sixty
 * times a second, which without a graphics card keeps half a processor busy. Everything rests while another window
 * is used, or nobody has touched this one for a while.
 */
export function useSlowMotion(root: Readonly<Ref<HTMLElement | null>>, view: Window = window): void {
  const { document } = view
  let touchedAt = performance.now()
  const touch = () => (touchedAt = performance.now())

  const timer = setInterval(() => {
    if (document.hidden || !document.hasFocus() || performance.now() - touchedAt > restAfterMs) return
    for (const animation of root.value?.getAnimations?.({ subtree: true }) ?? []) {
      if (animation.playState !== 'paused') continue
      animation.currentTime = Number(animation.currentTime) + stepMs
    }
  }, stepMs)
  onMounted(() => signsOfLife.forEach(sign => view.addEventListener(sign, touch, { passive: true })))
  onScopeDispose(() => {
    clearInterval(timer)
    signsOfLife.forEach(sign => view.removeEventListener(sign, touch))
  })
}
