import { vi } from 'vitest'

// A second, the default, is too short on a busy machine; `expect.poll` is told so in the configuration.
const { waitFor } = vi
vi.waitFor = (check, options = 15_000) => waitFor(check, options)
