import { backgroundGate, beginBackgroundWork } from '../../services/backgroundWork'

let last = Promise.resolve()

/**
 * Queues the preparation of one source's pictures or peaks. Jobs run one at a time, in the order they were
 * asked for, and wait while background work is held back. A failed job leaves its tile plain.
 */
export function queueMediaJob(run: () => Promise<void>): void {
  const end = beginBackgroundWork()
  last = last
    .then(backgroundGate)
    .then(run)
    .catch(() => undefined)
    .finally(end)
}
