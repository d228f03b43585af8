import { flushCompileCache } from 'node:module'
import { afterAll } from 'vitest'

// Vitest ends its processes in a way that would lose it.
afterAll(() => flushCompileCache())
