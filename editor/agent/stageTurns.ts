import { atMostAtOnce } from '../services/atMostAtOnce'
import type { ToolContext } from './toolRecord'

const oneAtATime = atMostAtOnce(1)
let isTaken = false

/** There is one stage with one playhead. Whoever needs it to stand still has it alone; others wait for their turn. */
export function withStage<T>(work: () => Promise<T>): Promise<T> {
  return oneAtATime(async () => {
    isTaken = true
    try {
      return await work()
    } finally {
      isTaken = false
    }
  })
}

/** Shows the person a moment, unless another one is just being photographed. */
export function showMoment({ playback }: ToolContext, atMs: number): void {
  if (!isTaken) playback?.seek(atMs)
}
