import { afterAll, vi } from 'vitest'

// Unit tests share processes, since a new one for each file takes longer than most of them. So that none sees what
// another has done, each loads its modules anew and leaves nothing behind.
vi.resetModules()
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})
