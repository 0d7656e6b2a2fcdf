import { computed, onScopeDispose, shallowRef, type ComputedRef } from 'vue'

/** The tiles of a usual project are drawn at once. */
const AT_ONCE = 200

/** One row a frame: with thousands of clips, the stage and the pointer would have to wait for the last of them. */
const waiting = new Set<() => void>()

function inTurn(view: Window, step: () => void): void {
  if (waiting.size === 0) view.requestAnimationFrame(() => takeTurn(view))
  waiting.add(step)
}

function takeTurn(view: Window): void {
  const [step] = waiting
  if (!step) return
  waiting.delete(step)
  if (waiting.size > 0) view.requestAnimationFrame(() => takeTurn(view))
  step()
}

/** Hands out a list; when many come into it together, bit by bit. */
export function useInSteps<T>(all: () => readonly T[], ownerWindow: () => Window): ComputedRef<readonly T[]> {
  const turns = shallowRef(0)
  let turnsUsed = 0
  const step = () => void turns.value++
  onScopeDispose(() => waiting.delete(step))

  return computed<readonly T[]>(before => {
    const items = all()
    const drawn = new Set(before)
    const missing = items.filter(item => !drawn.has(item))
    const isOurTurn = turns.value > turnsUsed
    turnsUsed = turns.value
    if (missing.length <= AT_ONCE) return items
    if (isOurTurn) for (const item of missing.slice(0, AT_ONCE)) drawn.add(item)
    inTurn(ownerWindow(), step)
    return items.filter(item => drawn.has(item))
  })
}
