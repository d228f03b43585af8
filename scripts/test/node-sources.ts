import { flushCompileCache } from 'node:module'
import { afterAll } from 'vitest'
import { loadSourcesAsBundled } from './source-loading.mjs'

// Here Vitest has its own hooks in place, and these come before them.
loadSourcesAsBundled()

// Vitest ends its processes in a way that would lose what was compiled.
afterAll(() => flushCompileCache())
