import { afterAll, vi } from 'vitest'

// Test files of the shell share processes, since a new one for each would double their time. So that none sees what
// another has done, each loads its modules anew and leaves nothing behind.
vi.resetModules()
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})
