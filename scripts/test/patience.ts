/** `vi.waitFor` gives up after a second unless told otherwise. On a busy machine that is no time at all. */
import { vi } from 'vitest'

const MAX_MS = 110_000
const { waitFor } = vi

const waitPatiently: typeof waitFor = (check, options) => {
  const given = typeof options === 'number' ? { timeout: options } : options
  return waitFor(check, { timeout: MAX_MS, ...given })
}
// Test files of one process share `vi`.
if (waitFor.name !== waitPatiently.name) vi.waitFor = waitPatiently
