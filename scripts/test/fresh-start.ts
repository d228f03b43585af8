import { afterAll, vi } from 'vitest'

// Test files share processes, since a new one for each takes longer than most of them. So that none sees what another has
// done, each leaves nothing behind, and unit tests load their modules anew.
vi.resetModules()
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})
