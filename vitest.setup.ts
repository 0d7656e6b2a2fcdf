import { inject, vi } from 'vitest'

declare module 'vitest' {
  export interface ProvidedContext {
    /** How long a test waits for something that should come. */
    patienceMs: number
  }
}

// It would give up after a second; `expect.poll` is told how long to wait in the configuration.
const { waitFor } = vi
vi.waitFor = (check, options) => {
  const chosen = typeof options === 'number' ? { timeout: options } : options
  return waitFor(check, { timeout: inject('patienceMs'), ...chosen })
}
